/*
 * Checks that `readWorkspaceDatabase` counts committed rows and no others after a crash, in both
 * journal modes. The helper copies a database together with its side file while the owner's
 * connection is open, and the tests read that copy.
 */
import { copyFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, it } from 'vitest';
import { temporaryFolder } from './temporary-folder.js';
import { readWorkspaceDatabase } from './workspace-database.js';

/** A database with two committed notes, copied while its owner was at work: what a crash would have left. */
function crashedDatabase(journalMode: 'wal' | 'delete', work: string) {
  const folder = temporaryFolder();
  const [live, crashed] = [join(folder, 'live.sqlite'), join(folder, 'crashed.sqlite')];
  const owner = new Database(live);
  owner.pragma(`journal_mode = ${journalMode}`);
  owner.pragma('cache_size = 1'); // so that half a transaction reaches the file
  owner.exec("CREATE TABLE notes (text TEXT); INSERT INTO notes VALUES ('one'), ('two')");
  owner.exec(work);
  // Must come before `close`, which would empty the log into the database or roll the open
  // transaction back. SQLite finds a side file by its name, so the copy keeps the suffix.
  for (const suffix of ['', journalMode === 'wal' ? '-wal' : '-journal']) copyFileSync(live + suffix, crashed + suffix);
  owner.close();
  return crashed;
}

const countNotes = (database: Database.Database) => database.prepare('SELECT count(*) FROM notes').pluck().get();

it('reads what a crash has left in the log without writing it into the database', () => {
  const path = crashedDatabase('wal', "INSERT INTO notes VALUES ('three')");
  const before = readFileSync(path);
  expect(readWorkspaceDatabase(path, countNotes)).toBe(3);
  expect(readFileSync(path).equals(before)).toBe(true);
});

it('reads a database in whose file a crash has left half a transaction', () => {
  const many = 'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 500)';
  // No COMMIT follows. 500 rows of 1000 characters each are far more than the cache of one page
  // holds, so unfinished pages spill into the file; taking them back leaves 2 notes, not 502.
  const path = crashedDatabase('delete', `BEGIN; ${many} INSERT INTO notes SELECT hex(randomblob(500)) FROM n`);
  expect(readWorkspaceDatabase(path, countNotes)).toBe(2);
});
