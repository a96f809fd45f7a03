import { randomBytes, randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Statement } from 'better-sqlite3';
import { sha256Hex } from '../platform/sha256-hex.js';
import { openSQLiteConnection, type SQLiteConnection } from '../runtime/infrastructure/sqlite/connection.js';
import { copyFileAtomic, fileContentIdentity } from '../runtime/project-folder/atomic-files.js';
import { createWorkspaceStore, type WorkspaceStore } from '../runtime/store/store.js';
import type { LocalAssetImport } from '../shared/contracts/assets.js';
import type { Benchmark } from './benchmark.js';

const presentCount = 3_000;
const copiedCount = 100;
const fileBytes = 500_000;
const columns = 60;

interface DatabaseWrite {
  statement: Statement;
  values: unknown[];
}

let folder: string;
let database: SQLiteConnection;
let store: WorkspaceStore;
let vevaviId: string;
let sessionId: string;
let clipboardId: string;
let assets: LocalAssetImport[];
/** The writes of one paste, and the ids that it has made. */
let writes: DatabaseWrite[];
let newIds: ReadonlySet<string>;

export default {
  name: 'pasting 100 cards with files among 3,000, beside the same checked copies and database writes alone',
  target: 2,

  async prepare() {
    folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-bench-'));
    database = openSQLiteConnection(join(folder, 'workspace.sqlite'));
    store = createWorkspaceStore(database, { managedProjectsRoot: join(folder, 'Projects') });
    const { workspaceCreation, vevaviDocuments, unitOfWork, vevaviNodeCreations, vevaviClipboard } = store.services;
    const source = workspaceCreation.createManagedProject('Tea');
    ({ vevaviId, sessionId } = workspaceCreation.createManagedProject('Film'));
    unitOfWork.run(() => {
      for (let card = 0; card < presentCount; card += 1) {
        const place = { x: (card % columns) * 400, y: Math.floor(card / columns) * 300 };
        const data = { title: `Card ${card}`, description: 'A red sailing boat on a lake at dawn' };
        vevaviDocuments.insertNode({ id: `card-${card}`, vevaviId, kind: 'instruction', ...place, data });
      }
    });
    assets = Array.from({ length: copiedCount }, (_, index) => createPicture(`${index}.png`));
    const { nodeIds } = vevaviNodeCreations.addImportedAssetsWithResult({ sessionId: source.sessionId, assets });
    clipboardId = randomUUID();
    vevaviClipboard.copy(source.sessionId, nodeIds, clipboardId);
    mkdirSync(join(folder, 'copies'));

    const known = new Set(idsInDatabase());
    writes = await recordWrites(paste);
    newIds = new Set(writes.flatMap(({ values }) => idsIn(values)).filter((id) => !known.has(id)));
  },

  subject: paste,

  /** Each card has a file of its own and a copy of it that is kept as its first revision. */
  baseline() {
    const ids = new Map([...newIds].map((id) => [id, otherId(id)]));
    const renamed = writes.map(({ statement, values }) => ({
      statement,
      values: JSON.parse(JSON.stringify(values).replace(idPattern, (id) => ids.get(id) ?? id)) as unknown[],
    }));
    // Its event stands there for the paste, and a revision has only one.
    database.exec('BEGIN IMMEDIATE; DELETE FROM domain_event_outbox');
    const start = performance.now();
    for (const { statement, values } of renamed) statement.run(...values);
    for (const { localPath, contentHash } of assets) {
      // Under new names, as to write over a file costs less.
      const [kept, file] = [randomUUID(), randomUUID()].map((name) => join(folder, 'copies', name));
      copyFileAtomic(localPath, kept!);
      // Without reading it, nobody knows that a copy holds what it should.
      if (fileContentIdentity(kept!).contentHash !== contentHash) throw new Error('A copy is damaged');
      copyFileAtomic(kept!, file!);
    }
    const duration = performance.now() - start;
    database.exec('ROLLBACK');
    return duration;
  },

  dispose() {
    store.close();
    database.close();
    rmSync(folder, { recursive: true });
  },
} satisfies Benchmark;

async function paste(): Promise<number> {
  const { vevaviClipboard, vevaviRevisions, vevaviWorkspacePersistence, projectPackageSchedule } = store.services;
  const start = performance.now();
  const { nodeIds } = await vevaviClipboard.paste(sessionId, clipboardId, { type: 'point', point: { x: 0, y: 0 } });
  const duration = performance.now() - start;
  if (nodeIds.length !== copiedCount) throw new Error('Not all cards were pasted');
  isRecording = false;
  // So that the canvas is as large as before when this is measured again.
  vevaviRevisions.restoreLatest(vevaviId, 'undo');
  // Both wait for a quiet moment, which would be in the middle of the next paste.
  vevaviWorkspacePersistence.flush();
  projectPackageSchedule.flush();
  return duration;
}

let isRecording = false;

/**
 * Answers the writes in the order in which they happen. The package of the project, which may be written meanwhile, is
 * another database.
 */
async function recordWrites(work: () => Promise<unknown>): Promise<DatabaseWrite[]> {
  const recorded: DatabaseWrite[] = [];
  const statements = Object.getPrototypeOf(database.prepare('SELECT 1')) as Statement;
  const { run, get } = statements;
  const noting = (method: typeof run | typeof get) =>
    function note(this: Statement, ...values: unknown[]) {
      if (isRecording && !this.readonly && this.database === database) recorded.push({ statement: this, values });
      return method.apply(this, values);
    };
  Object.assign(statements, { run: noting(run), get: noting(get) });
  isRecording = true;
  await work();
  Object.assign(statements, { run, get });
  return recorded;
}

/** Finds ids of rows, of files that lie under such a name, and those that are made from other ids. */
const idPattern = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}|[0-9a-f]{32,64}/g;

function idsIn(values: unknown): string[] {
  return JSON.stringify(values).match(idPattern) ?? [];
}

function idsInDatabase(): string[] {
  const tables = database.prepare("SELECT name FROM sqlite_schema WHERE type = 'table'").pluck().all();
  return tables.flatMap((name) => idsIn(database.prepare(`SELECT * FROM "${name}"`).all()));
}

function otherId(id: string): string {
  const digits = randomBytes(32).toString('hex');
  return id.replace(/[0-9a-f]/g, (_, index: number) => digits[index % digits.length]!);
}

function createPicture(name: string): LocalAssetImport {
  const content = randomBytes(fileBytes);
  const localPath = join(folder, name);
  writeFileSync(localPath, content);
  return { id: randomUUID(), name, kind: 'image', localPath, size: fileBytes, contentHash: sha256Hex(content) };
}
