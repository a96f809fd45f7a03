/*
 * Times ten renames of one canvas in a workspace of 200 projects against ten in a workspace of a
 * single project. `prepare` fills two SQLite databases under one temporary folder, partly through
 * the services of the store and partly with rows inserted directly. What is measured goes through
 * the `rename` closure that `openWorkspace` returns with the database. Both sides share the
 * counter of rounds, which keeps the titles apart.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openSQLiteConnection, type SQLiteConnection } from '../runtime/infrastructure/sqlite/connection.js';
import { insertRow } from '../runtime/infrastructure/sqlite/insert-row.js';
import { createWorkspaceStore } from '../runtime/store/store.js';
import type { StoreServices } from '../runtime/store/store-services.js';
import type { Benchmark } from './benchmark.js';

/**
 * Even projects get 7 sessions and odd ones 8, so 200 of them make 100 × 7 + 100 × 8 sessions and,
 * at ten each, 15,000 cards.
 */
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
    // The databases lie in the folder, so they are closed before it is deleted.
    for (const { database } of [large, small]) database.close();
    rmSync(folder, { recursive: true });
  },
} satisfies Benchmark;

function renameOften({ rename }: Workspace): void {
  // Counts the rounds of both workspaces together. The first call gives `Poster 1-0` to `Poster
  // 1-9`, the next `Poster 2-0` and so on, so no rename asks for the title that the canvas already
  // has.
  round += 1;
  for (let count = 0; count < renamesPerRound; count += 1) rename(`Poster ${round}-${count}`);
}

function openWorkspace(name: string, projects: number): Workspace {
  const root = join(folder, name);
  mkdirSync(root);
  const database = openSQLiteConnection(join(root, 'workspace.sqlite'));
  const { services } = createWorkspaceStore(database, { managedProjectsRoot: join(root, 'Projects') });
  let renamedId = '';
  for (let project = 0; project < projects; project += 1) {
    const { vevaviId, sessionId } = services.workspaceCreation.createManagedProject(`Project ${project}`);
    const folderPath = services.vevaviWorkspacePersistence.get(vevaviId)!.vevaviRoot;
    // Keeps the id of the first project and ignores the later ones. Project 0 has 7 sessions and
    // thus 70 cards in both workspaces, which makes the renamed canvas equally large in each.
    renamedId ||= vevaviId;
    // Groups the sessions and cards of a project in one unit of work, instead of leaving each of
    // its many inserts to itself.
    services.unitOfWork.run(() => {
      // A new project already has a session, so the loop adds 6 or 7 more to reach the number
      // wanted.
      const sessionIds = [sessionId];
      while (sessionIds.length < sessionsOf(project)) sessionIds.push(services.sessionCreation.create({ vevaviId }));
      for (const id of sessionIds) addCards(database, services, { vevaviId, sessionId: id, folderPath });
    });
  }
  return { database, rename: (title) => services.workspaceCatalogLifecycle.renameVevavi(renamedId, title) };
}

/** Each with a file in the folder of the canvas, which the catalog of assets knows too. */
function addCards(
  database: SQLiteConnection,
  { assetFabric }: StoreServices,
  { vevaviId, sessionId, folderPath }: { vevaviId: string; sessionId: string; folderPath: string },
): void {
  for (let count = 0; count < cardsPerSession; count += 1) {
    // One id serves as node, item, family, file name and ingest key. That is how the three records
    // of a card refer to each other.
    const id = randomUUID();
    const localPath = join(folderPath, `${id}.png`);
    const item = { id, name: 'Cat', kind: 'image', localPath, size: 1_000 } as const;
    // The node stores its file relative to the folder of the canvas, while the item inside its
    // JSON and the replica of the asset hold the absolute path.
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
