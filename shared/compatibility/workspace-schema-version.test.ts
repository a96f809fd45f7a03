/*
 * Tests reading, checking and writing the workspace version record on a real SQLite database in
 * memory. Each test gets a fresh database, so no rows carry over, and `store` prepares the
 * metadata table where a case needs one.
 */
import Database from 'better-sqlite3';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import {
  assertWorkspaceSchemaReadable,
  currentWorkspaceSchemaVersion as current,
  readWorkspaceSchemaCompatibility,
  recordCurrentWorkspaceSchema,
  WorkspaceSchemaTooNewError,
} from './workspace-schema-version.js';

let database: Database.Database;
beforeEach(() => {
  database = new Database(':memory:');
});
afterEach(() => {
  database.close();
});

/**
 * An argument left out means a missing row, not an empty value; the table is created in any case.
 */
function store(schema?: string, reader?: string) {
  // The upsert under test needs the primary key: ON CONFLICT(key) is an error without a unique
  // constraint.
  database.exec('CREATE TABLE metadata (key TEXT PRIMARY KEY, value TEXT NOT NULL)');
  const insert = database.prepare('INSERT INTO metadata VALUES (?, ?)');
  if (schema !== undefined) insert.run('workspace_schema_version', schema);
  if (reader !== undefined) insert.run('workspace_minimum_reader_version', reader);
}

describe('the workspace schema record', () => {
  it('reads a file without metadata as version 0, which is readable', () => {
    expect(assertWorkspaceSchemaReadable(database)).toEqual({ schemaVersion: 0, minimumReaderVersion: 0 });
  });

  it('reads a missing value as 0', () => {
    store(`${current}`);
    expect(assertWorkspaceSchemaReadable(database)).toEqual({ schemaVersion: current, minimumReaderVersion: 0 });
  });

  // Each row has only one number above the current version, which shows that either is enough to
  // refuse.
  it.each([
    [`${current + 1}`, '6'],
    [`${current}`, `${current + 1}`],
  ])('refuses newer data: schema %s, reader %s', (schema, reader) => {
    store(schema, reader);
    const check = () => assertWorkspaceSchemaReadable(database);
    expect(check).toThrow(WorkspaceSchemaTooNewError);
    expect(check).toThrow(`Workspace data version is too new: schema=${schema}, reader=${reader}`);
  });

  it('refuses what is no version', () => {
    store('abc', '-1');
    const read = () => readWorkspaceSchemaCompatibility(database);
    expect(read).toThrow(new Error('Workspace schema version is invalid: abc'));
    // Both values are bad at first, and the schema version is reported because it is read first.
    // Only once it is repaired does the second complaint appear.
    database.exec("UPDATE metadata SET value = '2' WHERE value = 'abc'");
    expect(read).toThrow(new Error('Workspace minimum reader version is invalid: -1'));
  });

  it('writes whole numbers as texts, however often it is written', () => {
    store();
    recordCurrentWorkspaceSchema(database);
    recordCurrentWorkspaceSchema(database);
    // The values are sorted as texts, so "11" comes before "6".
    expect(database.prepare('SELECT key, value FROM metadata ORDER BY value').all()).toEqual([
      { key: 'workspace_schema_version', value: `${current}` },
      { key: 'workspace_minimum_reader_version', value: '6' },
    ]);
  });
});
