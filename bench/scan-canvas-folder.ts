/*
 * Times a scan of a canvas folder in which nothing has changed, against listing the folder and
 * calling `lstat` on each entry. `prepare` writes 5,000 files and scans until the service reports
 * no more changes, so that the rounds meet a settled state. The `scan` closure made there answers
 * whether it found something new.
 */
import { lstatSync, mkdtempSync, readdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openSQLiteConnection, type SQLiteConnection } from '../runtime/infrastructure/sqlite/connection.js';
import { WorkspaceMigrationService } from '../runtime/infrastructure/sqlite/migrations/workspace-migration-service.js';
import { startCanvasServices } from '../runtime/testing/canvas-services.js';
import type { Benchmark } from './benchmark.js';

const fileCount = 5_000;

let folder: string;
let database: SQLiteConnection;
let vevaviRoot: string;
let scan: () => boolean;

/** Every read of a canvas begins with it, and most find the folder as it was. */
export default {
  name: 'a scan of 5,000 unchanged files, beside looking at each once',
  target: 3,

  prepare() {
    folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-bench-'));
    database = openSQLiteConnection(join(folder, 'workspace.sqlite'));
    new WorkspaceMigrationService({ database }).migrate();
    const { services } = startCanvasServices(database, folder);
    const { vevaviId } = services.workspaceCreation.createManagedProject('Project');
    // The parentheses are needed: a statement that begins with a brace would be read as a block,
    // not as an assignment to the outer variable.
    ({ vevaviRoot } = services.vevaviWorkspacePersistence.get(vevaviId)!);
    for (let count = 0; count < fileCount; count += 1) {
      writeFileSync(join(vevaviRoot, `${count}.md`), `A text of some lines.\n`.repeat(20));
    }
    scan = () => services.vevaviFileScan.scan(vevaviId);
    // If the first scan saw nothing, the rounds would time a folder whose files the service does
    // not know.
    if (!scan()) throw new Error('The scan has not found the files');
    while (scan()); // It takes over some at a time.
  },

  subject() {
    // A scan that answers true has taken over changes, which is other work than what is to be
    // timed here.
    if (scan()) throw new Error('The files have changed');
  },

  baseline() {
    for (const name of readdirSync(vevaviRoot)) lstatSync(join(vevaviRoot, name));
  },

  dispose() {
    database.close();
    rmSync(folder, { recursive: true });
  },
} satisfies Benchmark;
