/*
 * Times the upgrade of a schema 4 database with some 200 MB of snapshots, against digesting each
 * table of that database once. The source is written a single time. Every upgrade gets its own
 * copy of it, since a migrated file could not be migrated again, and the baseline goes on reading
 * the source.
 */
import { copyFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openSQLiteConnection, type SQLiteConnection } from '../runtime/infrastructure/sqlite/connection.js';
import { digestWorkspaceTable } from '../runtime/infrastructure/sqlite/migration-engine/workspace-table-digest.js';
import { WorkspaceMigrationService } from '../runtime/infrastructure/sqlite/migrations/workspace-migration-service.js';
import { writeEarlierWorkspace } from '../runtime/testing/earlier-workspace.js';
import type { Benchmark } from './benchmark.js';

const databaseBytes = 200_000_000;
const cardsOfSnapshot = 500;

let folder: string;
let source: string;
let ordinal = 0;

/** Undo steps of one canvas, which hold all its cards each. */
function addSnapshots(database: SQLiteConnection): void {
  const nodes = Array.from({ length: cardsOfSnapshot }, (_, index) => ({
    id: `node-${index}`,
    kind: 'instruction',
    x: index * 300,
    y: 0,
    dataJson: JSON.stringify({
      title: `Card ${index}`,
      description: 'The heron waits in the shallow water. '.repeat(8),
    }),
  }));
  const snapshot = JSON.stringify({ view: { background: 'dots' }, nodes, edges: [] });
  const insert = database.prepare(
    `INSERT INTO vevavi_revisions (id, vevavi_id, reason, snapshot_json, created_at) VALUES (?, 'studies', 'Moved', ?, ?)`,
  );
  // One transaction for all rows; otherwise each insert would be a commit of its own.
  database.exec('BEGIN');
  // The length counts characters, which equal bytes here because the text is plain ASCII. A
  // snapshot of 200,000 characters would give 1,000 rows.
  for (let count = 0; count * snapshot.length < databaseBytes; count += 1) {
    insert.run(`step-${count}`, snapshot, `2026-08-01T12:00:00.${count}Z`);
  }
  database.exec('COMMIT');
}

function withDatabase(path: string, work: (database: SQLiteConnection) => void): void {
  const database = openSQLiteConnection(path);
  try {
    work(database);
  } finally {
    database.close();
  }
}

export default {
  name: 'upgrading a workspace of schema 4 with 200 MB of undo steps',
  target: 4,

  prepare() {
    folder = mkdtempSync(join(tmpdir(), 'ambrel-bench-'));
    source = join(folder, 'schema-4.sqlite');
    writeEarlierWorkspace(source, { schemaVersion: 4 });
    withDatabase(source, addSnapshots);
  },

  subject() {
    ordinal += 1;
    const path = join(folder, `upgraded-${ordinal}.sqlite`);
    copyFileSync(source, path);
    // Opening and closing the database count as part of the upgrade, while copying the file and
    // removing it do not.
    const start = performance.now();
    withDatabase(path, (database) => void new WorkspaceMigrationService({ database }).migrate());
    const time = performance.now() - start;
    rmSync(path);
    return time;
  },

  /** Digesting each of its tables once. */
  baseline() {
    withDatabase(source, (database) => {
      // The type leaves out views and virtual tables. All names are read before the first digest,
      // so this query is no longer running by then.
      const tables = database
        .prepare<[], string>("SELECT name FROM pragma_table_list WHERE type = 'table'")
        .pluck()
        .all();
      for (const table of tables) digestWorkspaceTable(database, table);
    });
  },

  dispose() {
    rmSync(folder, { recursive: true });
  },
} satisfies Benchmark;
