import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openSQLiteConnection, type SQLiteConnection } from '../runtime/infrastructure/sqlite/connection.js';
import { insertRow } from '../runtime/infrastructure/sqlite/insert-row.js';
import { WorkspaceMigrationService } from '../runtime/infrastructure/sqlite/migrations/workspace-migration-service.js';
import { SQLiteDomainEventOutboxRepository } from '../runtime/infrastructure/sqlite/sqlite-domain-event-outbox-repository.js';
import { SQLiteUnitOfWork } from '../runtime/infrastructure/sqlite/sqlite-unit-of-work.js';
import { systemClock } from '../runtime/kernel/clock.js';
import { TransactionalDomainEventService } from '../runtime/kernel/transactional-domain-event-service.js';
import { SQLiteWorkspaceCatalogRepository } from '../runtime/modules/workspace/sqlite-workspace-catalog-repository.js';
import { writeJsonAtomic } from '../runtime/project-folder/atomic-files.js';
import { wireAssetFoundations } from '../runtime/store/asset-foundation-wiring.js';
import { wireConversation } from '../runtime/store/conversation-wiring.js';
import type { StoreContext } from '../runtime/store/store-context.js';
import type { StoreServices } from '../runtime/store/store-services.js';
import { wireWorkspace } from '../runtime/store/workspace-wiring.js';
import { persistedWorkspaceCopy, type WorkspaceCopy } from '../shared/copy/persisted-workspace-copy.js';
import type { Benchmark } from './benchmark.js';

const projectCount = 200;
/** 1,500 in all. */
const sessionsOf = (project: number) => 7 + (project % 2);
const cardsPerSession = 10;
/** One alone is over too soon to be timed. */
const renamesPerRound = 10;

interface Workspace {
  database: SQLiteConnection;
  rename(title: string): void;
}

let folder: string;
let large: Workspace;
let small: Workspace;
let round = 0;

/** The canvas that is renamed is the same in both: one project's share of the conversations, with their cards and files. */
export default {
  name: 'rename a canvas among 200 projects and 1,500 sessions',
  target: 2,

  prepare() {
    folder = mkdtempSync(join(tmpdir(), 'ambrel-bench-'));
    large = openWorkspace('large', projectCount);
    small = openWorkspace('small', 1);
  },

  subject() {
    renameOften(large);
  },

  baseline() {
    renameOften(small);
  },

  dispose() {
    for (const { database } of [large, small]) database.close();
    rmSync(folder, { recursive: true });
  },
} satisfies Benchmark;

function renameOften({ rename }: Workspace): void {
  round += 1;
  for (let count = 0; count < renamesPerRound; count += 1) rename(`Poster ${round}-${count}`);
}

function openWorkspace(name: string, projects: number): Workspace {
  const root = join(folder, name);
  mkdirSync(root);
  const database = openSQLiteConnection(join(root, 'workspace.sqlite'));
  new WorkspaceMigrationService({ database }).migrate();
  const services = wireServices(database, join(root, 'Projects'));
  let renamedId = '';
  database.exec('BEGIN');
  for (let project = 0; project < projects; project += 1) {
    const { projectId, vevaviId, sessionId } = services.workspaceCreation.createManagedProject(`Project ${project}`);
    const folderPath = join(services.workspaceCatalog.getProjectRoot(projectId)!, 'Vevavies/Untitled canvas');
    renamedId ||= vevaviId;
    const sessionIds = [sessionId];
    while (sessionIds.length < sessionsOf(project)) sessionIds.push(services.sessionCreation.create({ vevaviId }));
    for (const id of sessionIds) addCards(database, services, { vevaviId, sessionId: id, folderPath });
  }
  database.exec('COMMIT');
  return { database, rename: (title) => services.workspaceCatalogLifecycle.renameVevavi(renamedId, title) };
}

/** Each with a file in the folder of the canvas, which the catalog of assets knows too. */
function addCards(
  database: SQLiteConnection,
  { assetFabric }: StoreServices,
  { vevaviId, sessionId, folderPath }: { vevaviId: string; sessionId: string; folderPath: string },
): void {
  for (let count = 0; count < cardsPerSession; count += 1) {
    const id = randomUUID();
    const localPath = join(folderPath, `${id}.png`);
    const item = { id, name: 'Cat', kind: 'image', localPath, size: 1_000 } as const;
    insertRow(database, 'vevavi_nodes', {
      id,
      vevavi_id: vevaviId,
      kind: 'artifact',
      x: 0,
      y: 0,
      file_path: `${id}.png`,
      data_json: JSON.stringify({ title: 'Cat', description: 'A cat on a chair. '.repeat(20), items: [item] }),
    });
    insertRow(database, 'artifact_versions', {
      item_id: id,
      session_id: sessionId,
      family_id: id,
      version_number: 1,
      vevavi_node_id: id,
      provider: '',
      item_json: JSON.stringify(item),
      created_at: '',
    });
    assetFabric.ingestAsset(sessionId, {
      ingestKey: id,
      name: 'Cat',
      kind: 'image',
      shape: 'file',
      totalBytes: 1_000,
      integrityStatus: 'unverified',
      replica: { runtimeLocator: localPath },
    });
  }
}

/** Wires services as the store builds them. Packages are written by later rooms, apart from the renaming. */
function wireServices(database: SQLiteConnection, managedProjectsRoot: string): StoreServices {
  const unitOfWork = new SQLiteUnitOfWork(database);
  const outbox = new SQLiteDomainEventOutboxRepository(database);
  const services = {
    unitOfWork,
    domainEvents: new TransactionalDomainEventService({ unitOfWork, outbox }),
    workspaceCatalog: new SQLiteWorkspaceCatalogRepository(database),
    workspaceCopy: (...text: Parameters<WorkspaceCopy>) => persistedWorkspaceCopy('en-US', ...text),
    vevaviWorkspacePersistence: vevaviFolders(database),
    projectPackageSchedule: { persistProjectPackage: () => {} },
  } satisfies { [Name in keyof StoreServices]?: Partial<StoreServices[Name]> } as unknown as StoreServices;
  const context: StoreContext = {
    database,
    services,
    clock: systemClock,
    now: () => new Date().toISOString(),
    createId: randomUUID,
    options: { managedProjectsRoot },
  };
  Object.assign(services, wireAssetFoundations(context, services));
  Object.assign(services, wireConversation(context, services));
  return Object.assign(services, wireWorkspace(context, services));
}

/** Writes a manifest of all cards, as the module that looks after the folders of canvases does. */
function vevaviFolders(database: SQLiteConnection) {
  const directories = database.prepare<[string], { projectRoot: string; directory: string }>(`
    SELECT canonical_path AS projectRoot, directory_path AS directory
    FROM canvases JOIN project_folder_bindings USING (project_id) WHERE canvases.id = ?`);
  const cards = database.prepare('SELECT id, file_path AS path FROM vevavi_nodes WHERE vevavi_id = ?');
  return {
    get: () => undefined,
    persist: (vevaviId: string) => {
      const { projectRoot, directory } = directories.get(vevaviId)!;
      writeJsonAtomic(join(projectRoot, directory, '.ambrel-vevavi.json'), { nodes: cards.all(vevaviId) });
    },
  };
}
