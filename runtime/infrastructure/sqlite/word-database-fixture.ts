import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { openSQLiteConnection, type SQLiteConnection, type SQLiteOpenOptions } from './connection.js';

/** A database file that is gone when the test ends, with the tables of the outbox and one of words. */
export function temporaryDatabase(): { path: string; open(options?: SQLiteOpenOptions): SQLiteConnection } {
  const folder = mkdtempSync(join(tmpdir(), 'ambrel-sqlite-'));
  const path = join(folder, 'workspace.sqlite');
  const connections: SQLiteConnection[] = [];
  onTestFinished(() => {
    for (const connection of connections) connection.close();
    rmSync(folder, { recursive: true });
  });
  const open = (options?: SQLiteOpenOptions) => {
    const connection = openSQLiteConnection(path, options);
    connections.push(connection);
    return connection;
  };
  const installer = openSQLiteConnection(path);
  installer.exec(tables);
  installer.close();
  return { path, open };
}

export function addWord(database: SQLiteConnection, word: string): void {
  database.prepare('INSERT INTO words (word) VALUES (?)').run(word);
}

export function words(database: SQLiteConnection): unknown[] {
  return database.prepare('SELECT word FROM words ORDER BY rowid').pluck().all();
}

const tables = `
  CREATE TABLE words (word TEXT NOT NULL UNIQUE, synonym TEXT REFERENCES words (word) DEFERRABLE INITIALLY DEFERRED);
  CREATE TABLE domain_event_outbox (
    sequence INTEGER PRIMARY KEY AUTOINCREMENT,
    event_id TEXT NOT NULL UNIQUE,
    aggregate_type TEXT NOT NULL,
    aggregate_id TEXT NOT NULL,
    aggregate_revision INTEGER NOT NULL CHECK (aggregate_revision >= 0),
    event_type TEXT NOT NULL,
    schema_version INTEGER NOT NULL CHECK (schema_version > 0),
    payload_json TEXT NOT NULL CHECK (json_valid(payload_json)),
    correlation_id TEXT NOT NULL,
    causation_id TEXT,
    occurred_at TEXT NOT NULL,
    available_at TEXT NOT NULL,
    published_at TEXT,
    attempts INTEGER NOT NULL DEFAULT 0 CHECK (attempts >= 0),
    last_error TEXT,
    UNIQUE (aggregate_type, aggregate_id, aggregate_revision, event_type)
  );
  CREATE TABLE event_consumer_checkpoints (
    consumer_id TEXT PRIMARY KEY,
    last_sequence INTEGER NOT NULL DEFAULT 0 CHECK (last_sequence >= 0),
    updated_at TEXT NOT NULL
  );`;
