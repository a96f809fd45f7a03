/*
 * Times how a new workspace takes in an existing project folder. The folder is built in a
 * workspace called home, which prepare closes; each subject run then opens it from an emptied
 * workspace called away. The baseline parses the canvas manifests, hashes every file and inserts
 * as many plain rows as the latest subject run added, a number that the two share through
 * rowCount.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openSQLiteConnection, type SQLiteConnection } from '../runtime/infrastructure/sqlite/connection.js';
import { fileContentIdentity } from '../runtime/project-folder/atomic-files.js';
import { readPortableProjectManifest, vevaviManifestFileName } from '../runtime/project-folder/portable-manifests.js';
import { createWorkspaceStore } from '../runtime/store/store.js';
import type { Benchmark } from './benchmark.js';

const vevaviCount = 20;
const cardsOfEach = 250;

let folder: string;
let projectRoot: string;
let rowCount = 0;

/** Half of the cards are texts that were written here, half are pictures. */
export default {
  name: 'open a folder with 5,000 cards in 20 canvases, over reading its files once and writing as many bare rows',
  target: 3,

  prepare() {
    folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-bench-'));
    const { database, services, store } = openWorkspace('home');
    const { projectId } = services.workspaceCreation.createManagedProject('Project');
    projectRoot = services.workspaceCatalog.getProjectRoot(projectId)!;
    // Starts at 1 because the new project already brings the first of the 20 canvases.
    for (let vevavi = 1; vevavi < vevaviCount; vevavi += 1)
      services.workspaceCreation.createVevavi('Canvas', projectId);
    for (const { id } of readPortableProjectManifest(projectRoot)!.canvases) {
      const { vevaviRoot } = services.vevaviWorkspacePersistence.get(id)!;
      // Each step of two adds one text card and one picture file, so 125 turns make 250 cards.
      for (let card = 0; card < cardsOfEach; card += 2) {
        // Number and canvas id make the text different on every turn, so the pictures do not all
        // share one content hash.
        const description = `Card ${card} of ${id}\n`.repeat(20);
        const data = { title: `Text ${card}`, description };
        services.vevaviNodeCreations.addNode({
          sessionOrVevaviId: id,
          kind: 'instruction',
          data,
          position: { x: 0, y: 0 },
        });
        writeFileSync(join(vevaviRoot, `Picture ${card}.png`), description);
      }
      // The pictures were written straight to the folder, so the scan has to come after them to
      // take them in, and before the store closes.
      services.vevaviFileScan.scan(id);
    }
    store.close();
    database.close();
  },

  subject() {
    const { database, services, store } = openWorkspace('away');
    // Rows are counted before and after, outside the measured time, so those that a new workspace
    // starts with are left out.
    const before = countRows(database);
    const startedAt = performance.now();
    services.workspaceCreation.createProjectWithFolder('Project', { path: projectRoot, name: 'Project' });
    const time = performance.now() - startedAt;
    rowCount = countRows(database) - before;
    store.close();
    database.close();
    return time;
  },

  baseline() {
    for (const { directory } of readPortableProjectManifest(projectRoot)!.canvases) {
      JSON.parse(readFileSync(join(projectRoot, directory, vevaviManifestFileName), 'utf8'));
    }
    // The listing goes through all levels and includes folders, which are skipped. The parent path
    // is that of the folder directly around the entry, not of the project root.
    for (const entry of readdirSync(projectRoot, { recursive: true, withFileTypes: true })) {
      if (entry.isFile()) fileContentIdentity(join(entry.parentPath, entry.name));
    }
    const path = join(folder, 'bare.sqlite');
    const database = openSQLiteConnection(path);
    // One transaction holds all inserts, so the disk is waited for at the commit and not once for
    // each row.
    database.exec('CREATE TABLE rows (id TEXT PRIMARY KEY, data TEXT); BEGIN');
    const insert = database.prepare('INSERT INTO rows VALUES (?, ?)');
    // The first round finds out how many there are.
    for (let row = 0; row < rowCount; row += 1) insert.run(`row ${row}`, 'A row with some data');
    database.exec('COMMIT');
    database.close();
    // Without this, CREATE TABLE would fail in the next run, because the table would still be
    // there.
    rmSync(path);
  },

  dispose() {
    rmSync(folder, { recursive: true });
  },
} satisfies Benchmark;

function openWorkspace(name: string) {
  const root = join(folder, name);
  // Only the data folder is emptied, which gives a fresh database. Projects beside it stays, for
  // in home it holds the folder that is to be opened.
  rmSync(join(root, 'data'), { recursive: true, force: true });
  mkdirSync(join(root, 'data'), { recursive: true });
  const database = openSQLiteConnection(join(root, 'data', 'workspace.sqlite'));
  const store = createWorkspaceStore(database, { bootstrap: 'deferred', managedProjectsRoot: join(root, 'Projects') });
  return { database, store, services: store.services };
}

function countRows(database: SQLiteConnection): number {
  // With pluck, each row comes as its first column alone, here the name and below the count. The
  // sum runs over all tables, whichever of them gained rows.
  const tables = database.prepare<[], string>(`SELECT name FROM sqlite_schema WHERE type = 'table'`).pluck().all();
  return tables.reduce((sum, table) => {
    return sum + database.prepare<[], number>(`SELECT count(*) FROM "${table}"`).pluck().get()!;
  }, 0);
}
