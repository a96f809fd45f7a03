/*
 * Tests the schema inventory, the table digests and the audit before schema 5 against real SQLite
 * databases in memory. Each test creates its tables with SQL, then compares what the readers
 * return with literal values, with hashes computed here from the expected row texts, or with a
 * digest taken before a change. The connection in `database` is replaced before each test, so
 * table names can be used again.
 */
import { createHash } from 'node:crypto';
import { beforeEach, expect, it } from 'vitest';
import { openSQLiteConnection, type SQLiteConnection } from '../connection.js';
import { readWorkspaceSchemaInventory } from './workspace-schema-inventory.js';
import { auditWorkspaceSchemaV5Source } from './workspace-schema-v5-source-audit.js';
import { digestWorkspaceTable, digestWorkspaceTableIdentity } from './workspace-table-digest.js';

let database: SQLiteConnection;
beforeEach(() => {
  database = openSQLiteConnection(':memory:');
});
const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');

it('lists everything that the file holds, by kind and name', () => {
  database.exec(`
    CREATE TABLE metadata (key TEXT PRIMARY KEY, value TEXT);
    INSERT INTO metadata VALUES ('workspace_schema_version', '7'), ('workspace_minimum_reader_version', 'abc');
    CREATE TABLE sessions (id TEXT PRIMARY KEY);
    CREATE TABLE b2 (id INTEGER PRIMARY KEY, session TEXT NOT NULL DEFAULT 'x' REFERENCES sessions ON DELETE CASCADE);
    CREATE TABLE b_1 (id TEXT);
    CREATE VIRTUAL TABLE words USING fts5(text);
    CREATE VIEW names AS SELECT id FROM b_1;
    CREATE INDEX by_session ON b2 (session);
  `);
  const { objects, counts, ...versions } = readWorkspaceSchemaInventory(database);
  // The stored '7' is read as a number, while 'abc' becomes NaN and is reported as undefined
  // instead of failing the whole inventory.
  expect(versions).toMatchObject({ schemaVersion: 7, minimumReaderVersion: undefined });
  // The five shadow tables are those that FTS5 creates for `words`. Indexes that SQLite makes
  // itself for the TEXT primary keys have names starting with sqlite_ and are filtered out, which
  // leaves by_session as the only one.
  expect(counts).toEqual({ table: 4, virtual: 1, shadow: 5, view: 1, index: 1, trigger: 0 });
  // 'b_1' stands before 'b2' because the collator puts the underscore ahead of digits. Plain code
  // unit order would turn the two round and so change the schema digest.
  expect(objects.filter(({ type }) => type === 'table').map(({ name }) => name)).toEqual([
    'b_1',
    'b2',
    'metadata',
    'sessions',
  ]);
  // The reference to sessions names no column, so SQLite reports null for it and the inventory
  // turns that into the word 'null'. The default value is SQL text, hence the quotes inside the
  // string.
  expect(objects.find(({ name }) => name === 'b2')).toMatchObject({
    columns: [
      { cid: 0, name: 'id', type: 'INTEGER', notNull: false, defaultValue: null, primaryKeyOrdinal: 1, hidden: 0 },
      { cid: 1, name: 'session', type: 'TEXT', notNull: true, defaultValue: "'x'", primaryKeyOrdinal: 0, hidden: 0 },
    ],
    foreignKeys: [
      {
        id: 0,
        sequence: 0,
        table: 'sessions',
        from: 'session',
        to: 'null',
        onUpdate: 'NO ACTION',
        onDelete: 'CASCADE',
        match: 'NONE',
      },
    ],
  });
  // An index has a table name but no columns, since columns are only read for owners of type
  // 'table'.
  expect(objects.find(({ name }) => name === 'by_session')).toMatchObject({ tableName: 'b2', columns: [] });
});

it('takes a rebuilt table for a new one', () => {
  const digest = () => readWorkspaceSchemaInventory(database).schemaDigest;
  // The line break and the two spaces shrink to one space in the normalized SQL, so this text
  // equals the one-line version below.
  database.exec('CREATE TABLE things (id TEXT,\n  name TEXT)');
  const before = digest();
  // After the rename SQLite stores the name as "things" in quotes. The digest only stays the same
  // because the normalization removes them.
  database.exec(
    'CREATE TABLE things_v5 (id TEXT, name TEXT); DROP TABLE things; ALTER TABLE things_v5 RENAME TO things;',
  );
  expect(digest()).toBe(before);
  database.exec('ALTER TABLE things ADD COLUMN size INTEGER');
  expect(digest()).not.toBe(before);
});

it('digests rows whatever their order, and notices every change', () => {
  const long = 'x'.repeat(3_000);
  const digest = () => digestWorkspaceTable(database, 'rows')?.digest;
  // The id column has no declared type, so integers, fractions and blobs are stored as they are
  // given. It is declared second, yet comes first in the expected texts.
  database.exec('CREATE TABLE rows (name TEXT, id)');
  expect(digestWorkspaceTable(database, 'rows')).toEqual({ table: 'rows', rowCount: 0, digest: sha256('') });

  const insert = database.prepare('INSERT INTO rows (id, name) VALUES (?, ?)');
  // The long names only differ where they are no longer kept in memory.
  const rows = [
    [9007199254740993n, 'large'],
    [Buffer.from('bytes'), 'blob'],
    [-0, 'zero'],
    [1.5, null],
    [2n, `${long}b`],
    [2n, `${long}a`],
    [2n, `${long}b`],
  ];
  for (const row of rows) insert.run(...row);
  // The texts are in ascending order: after the common beginning come 0, 1.5, 2 and then the brace
  // of the wrapped values. 9007199254740993 is 2 ** 53 + 1, which a JavaScript number cannot hold,
  // so it is expected as a string, while 2n appears as a plain 2. The repeated row is listed
  // twice.
  const expected = [
    '{"id":0,"name":"zero"}',
    '{"id":1.5,"name":null}',
    `{"id":2,"name":"${long}a"}`,
    `{"id":2,"name":"${long}b"}`,
    `{"id":2,"name":"${long}b"}`,
    '{"id":{"blobBase64":"Ynl0ZXM="},"name":"blob"}',
    '{"id":{"integer":"9007199254740993"},"name":"large"}',
  ];
  expect(digestWorkspaceTable(database, 'rows')).toEqual({
    table: 'rows',
    rowCount: 7,
    digest: sha256(`${expected.join('\n')}\n`),
  });

  const before = digest();
  database.exec('DELETE FROM rows');
  for (const row of rows.toReversed()) insert.run(...row);
  expect(digest()).toBe(before);
  // Only one of the seven names ends in a, and its change lies behind 3,000 equal characters.
  database.exec("UPDATE rows SET name = name || '!' WHERE name LIKE '%a'");
  expect(digest()).not.toBe(before);
});

it('puts short rows and long ones into one order', () => {
  // Both begin alike for more than is kept in memory of the long one, and are told apart by what follows.
  const alike = 'x'.repeat(900);
  database.exec('CREATE TABLE rows (a TEXT, b TEXT, c TEXT)');
  const insert = database.prepare('INSERT INTO rows VALUES (?, ?, ?)');
  insert.run(alike, `${alike}a`, 'short');
  insert.run(alike, `${alike}\0${'y'.repeat(5_000)}`, 'long');
  // The two texts agree for 1,813 characters: 6 before the first value, 900 in it, 7 up to the
  // second and 900 more. Then JSON writes the zero character as a backslash sequence, which sorts
  // before the letter a, so the long row comes first.
  const texts = [
    JSON.stringify({ a: alike, b: `${alike}\0${'y'.repeat(5_000)}`, c: 'long' }),
    JSON.stringify({ a: alike, b: `${alike}a`, c: 'short' }),
  ];
  expect(digestWorkspaceTable(database, 'rows')?.digest).toBe(sha256(`${texts.sort().join('\n')}\n`));
});

it('digests identities alone where the other columns may change', () => {
  database.exec("CREATE TABLE rows (a TEXT, b TEXT, c TEXT); INSERT INTO rows VALUES ('1', '2', '3'), ('1', '2', '4')");
  // The columns are named in the other order than below, which must not matter. Both rows share
  // the identity ('1', '2') and still count as two.
  const before = digestWorkspaceTableIdentity(database, 'rows', ['b', 'a']);
  expect(before?.rowCount).toBe(2);
  database.exec("UPDATE rows SET c = 'new'");
  expect(digestWorkspaceTableIdentity(database, 'rows', ['a', 'b'])).toEqual(before);
  database.exec("UPDATE rows SET a = 'new' WHERE rowid = 1");
  expect(digestWorkspaceTableIdentity(database, 'rows', ['a', 'b'])?.digest).not.toBe(before?.digest);

  expect(() => digestWorkspaceTableIdentity(database, 'rows', [])).toThrow(
    'Workspace table rows identity columns cannot be empty',
  );
  // A missing table gives undefined even with an empty column list, which throws for a table that
  // exists.
  expect(digestWorkspaceTableIdentity(database, 'gone', [])).toBeUndefined();
  database.exec('CREATE VIEW looks AS SELECT * FROM rows');
  expect(digestWorkspaceTable(database, 'looks')).toBeUndefined();
});

it('captures what the step to schema 5 must account for', () => {
  database.exec(`
    CREATE TABLE projects (id TEXT PRIMARY KEY);
    INSERT INTO projects VALUES ('p');
    CREATE TABLE sessions (id TEXT PRIMARY KEY);
    CREATE TABLE project_folders (id TEXT PRIMARY KEY);
    CREATE TABLE operation_runs (id TEXT PRIMARY KEY, session TEXT REFERENCES sessions(id) ON DELETE CASCADE);
    CREATE TABLE workflow_steps (id TEXT PRIMARY KEY);
    CREATE TABLE agent_runs (id TEXT PRIMARY KEY);
    CREATE TABLE shell_runs (id TEXT PRIMARY KEY, output TEXT);
    CREATE TABLE asset_fabric_scopes (id TEXT PRIMARY KEY);
    CREATE VIRTUAL TABLE memory_fts USING fts5(content);
    INSERT INTO memory_fts VALUES ('a heron');
  `);
  const audit = auditWorkspaceSchemaV5Source(database);
  const tables = (evidence: readonly { table: string; rowCount: number }[]) =>
    evidence.map(({ table, rowCount }) => `${table} ${rowCount}`);
  // The contract renames eight tables and three of them exist here, which leaves the five of the
  // workflow scheduler, in contract order.
  expect(audit.missingRenameSources).toHaveLength(5);
  expect(audit.missingRenameSources[0]).toBe('workflow_scheduler_v2_specs');
  expect(audit.targetTablesAlreadyPresent).toEqual(['agent_runs']);
  expect(tables(audit.renameSourceEvidence)).toEqual(['project_folders 0', 'operation_runs 0', 'workflow_steps 0']);
  expect(tables(audit.retiredTableEvidence)).toEqual(['memory_fts 1']);
  expect(tables(audit.transformedTableEvidence)).toEqual(['shell_runs 0']);
  // Here agent_runs counts as preserved, because the contract excludes the sources of renames and
  // not their targets. The sessions table is excluded by name, asset_fabric_scopes by its prefix.
  expect(tables(audit.preservedTableEvidence)).toEqual(['agent_runs 0', 'projects 1']);
  expect(audit.sessionDeleteForeignKeys).toEqual([{ table: 'operation_runs', column: 'session', onDelete: 'CASCADE' }]);
  expect(audit.estimatedRequiredBytes).toBe(2 * audit.pageCount * audit.pageSize);
});
