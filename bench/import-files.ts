/*
 * Compares importing small files into a new project with copying and hashing such files directly.
 * One store and database serve all runs, while each run calls createSmallFiles, and the subject
 * creates its project, before the clock starts. The result is user and system time together, in
 * microseconds.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openSQLiteConnection, type SQLiteConnection } from '../runtime/infrastructure/sqlite/connection.js';
import { copyFileAtomic, fileContentIdentity } from '../runtime/project-folder/atomic-files.js';
import { withCopiesAhead } from '../runtime/project-folder/copies-ahead.js';
import { createWorkspaceStore, type WorkspaceStore } from '../runtime/store/store.js';
import type { Benchmark } from './benchmark.js';
import { createSmallFiles } from './fixtures/small-files.js';

let folder: string;
let database: SQLiteConnection;
let store: WorkspaceStore;

/** Processor time, of which others get less while an import runs. */
export default {
  name: 'the processor time of importing 300 small files, over copying them as often and hashing them',
  target: 2,

  prepare() {
    folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-bench-'));
    database = openSQLiteConnection(join(folder, 'workspace.sqlite'));
    store = createWorkspaceStore(database, { managedProjectsRoot: join(folder, 'Projects') });
  },

  async subject() {
    const { workspaceCreation, workspaceCatalog, vevaviNodeCreations } = store.services;
    // A project for each run keeps the cards of earlier imports out of the canvas that is
    // measured.
    const { sessionId, projectId } = workspaceCreation.createManagedProject('Film');
    const assets = createSmallFiles(folder);
    const copies = {
      files: assets.map(({ localPath }) => localPath),
      projectRoot: workspaceCatalog.getProjectRoot(projectId)!,
    };
    return processorTime(() =>
      withCopiesAhead(copies, () => vevaviNodeCreations.addImportedAssetsWithResult({ sessionId, assets })),
    );
  },

  /** Each card has a file of its own and a copy of it that is kept as its first version. */
  baseline() {
    const files = createSmallFiles(folder);
    return processorTime(() => {
      // Two copies and one hash for each file: the source goes to .kept, that copy is hashed, and
      // .card is made from it.
      for (const { localPath } of files) {
        const [kept, file] = [`${localPath}.kept`, `${localPath}.card`];
        copyFileAtomic(localPath, kept);
        fileContentIdentity(kept);
        copyFileAtomic(kept, file);
      }
    });
  },

  dispose() {
    // The store goes before the connection it was built on, and the folder last, because the
    // database file lies in it.
    store.close();
    database.close();
    rmSync(folder, { recursive: true });
  },
} satisfies Benchmark;

async function processorTime(work: () => unknown): Promise<number> {
  const before = process.cpuUsage();
  // The await lets the same function measure plain and asynchronous work, including what a
  // returned promise still has to do.
  await work();
  const { user, system } = process.cpuUsage(before);
  return user + system;
}
