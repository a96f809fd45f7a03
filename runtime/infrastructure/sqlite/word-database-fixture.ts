/*
 * Gives a test a database file of its own, and small helpers to write and read words in it. The
 * tables are installed through a connection that is closed before the test opens any, and cleaning
 * up is tied to the running test, so temporaryDatabase has to be called inside one.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { openSQLiteConnection, type SQLiteConnection, type SQLiteOpenOptions } from './connection.js';
import { workspaceFoundationTables } from './migrations/workspace-foundation-tables.js';

/** A database file that is gone when the test ends, with the tables of the outbox and one of words. */
export function temporaryDatabase(): { path: string; open(options?: SQLiteOpenOptions): SQLiteConnection } {
  const folder = mkdtempSync(join(tmpdir(), 'ambrel-sqlite-'));
  const path = join(folder, 'workspace.sqlite');
  const connections: SQLiteConnection[] = [];
  onTestFinished(() => {
    // Closed before the folder goes, since some systems refuse to delete an open file.
    for (const connection of connections) connection.close();
    rmSync(folder, { recursive: true });
  });
  const open = (options?: SQLiteOpenOptions) => {
    const connection = openSQLiteConnection(path, options);
    connections.push(connection);
    return connection;
  };
  const installer = openSQLiteConnection(path);
  installer.exec(workspaceFoundationTables + wordTable);
  installer.close();
  return { path, open };
}

export function addWord(database: SQLiteConnection, word: string): void {
  database.prepare('INSERT INTO words (word) VALUES (?)').run(word);
}

export function words(database: SQLiteConnection): unknown[] {
  return database.prepare('SELECT word FROM words ORDER BY rowid').pluck().all();
}

/**
 * Being deferred, the reference is checked at the commit and not at the insert, which lets a test
 * make a commit fail.
 */
const wordTable = `
  CREATE TABLE words (word TEXT NOT NULL UNIQUE, synonym TEXT REFERENCES words (word) DEFERRABLE INITIALLY DEFERRED);`;
