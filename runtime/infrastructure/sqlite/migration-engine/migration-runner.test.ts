/*
 * These tests run migration steps on an in-memory SQLite database and judge the runner by what it
 * leaves behind: rows in `notes`, the journal row and the foreign-key switch. Database, runner and
 * counting clock are made anew before each test. `step` builds a valid migration of which a test
 * replaces only the part it is about. As the id mostly stays the same, runs within one test show
 * how a repeat or a retry is treated.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { openSQLiteConnection, type SQLiteConnection } from '../connection.js';
import { type JournalledMigration, SQLiteMigrationRunner } from './migration-runner.js';

let database: SQLiteConnection;
let runner: SQLiteMigrationRunner;
let clock = 0;

const descriptor = { checksum: 'a'.repeat(64), introducedIn: '0.1.0', kind: 'schema' };
const evidence = { runId: 'upgrade', planHash: 'b'.repeat(64) };
const step = (changes: Partial<JournalledMigration> = {}): JournalledMigration => ({
  id: 'step',
  descriptor,
  // `exec` has to return something truthy here, or the object after `&&` would not become the
  // verification.
  migrate: () => database.exec("INSERT INTO notes VALUES ('new')") && { notes: 1 },
  ...changes,
});
const failing = (message: string) => () => {
  database.exec("INSERT INTO notes VALUES ('half')");
  throw new Error(message);
};
const journalRow = () => database.prepare("SELECT * FROM migration_journal WHERE id = 'step'").get();
const notes = () => database.prepare('SELECT text FROM notes').pluck().all();

beforeEach(() => {
  database = openSQLiteConnection(':memory:');
  database.exec('CREATE TABLE notes (text TEXT)');
  clock = 0;
  // A step that runs reads the clock twice, at its start and when it completes or fails; a skipped
  // or invalid one does not read it.
  runner = new SQLiteMigrationRunner(database, { now: () => `t${++clock}` });
});

it('runs a step once, and keeps what proves it', () => {
  expect(runner.run(step({ evidence }))).toBe(true);
  // The step is skipped before a new attempt is journalled, so the row below keeps `t2` and the
  // evidence of the first run.
  expect(runner.run(step())).toBe(false);
  expect(notes()).toEqual(['new']);
  expect(journalRow()).toEqual({
    id: 'step',
    status: 'completed',
    started_at: 't1',
    completed_at: 't2',
    cursor_json: null,
    verification_json: '{"notes":1}',
    error: null,
    checksum: descriptor.checksum,
    introduced_in: '0.1.0',
    kind: 'schema',
    run_id: 'upgrade',
    plan_hash: evidence.planHash,
  });
  expect(() => runner.run(step({ descriptor: { ...descriptor, checksum: 'c'.repeat(64) } }))).toThrow(
    'SQLite migration step checksum does not match the executed version',
  );
});

it('undoes a step that fails, records why, and runs it again', () => {
  expect(() => runner.run(step({ migrate: failing('first') }))).toThrow('first');
  // This attempt takes t3 and t4. Its start is rolled back together with the step, so the failure
  // row keeps t1 as its start, gets t4 as its end, and holds 2000 of the 5000 characters.
  expect(() => runner.run(step({ migrate: failing('x'.repeat(5000)) }))).toThrow();
  expect(notes()).toEqual([]);
  expect(journalRow()).toMatchObject({
    status: 'failed',
    started_at: 't1',
    completed_at: 't4',
    error: 'x'.repeat(2000),
    verification_json: null,
    run_id: null,
  });
  // A start that commits does replace the earlier one, so t5 stands in place of t1. A step that
  // returns nothing is journalled as `{}`.
  expect(runner.run(step({ migrate: () => undefined }))).toBe(true);
  expect(journalRow()).toMatchObject({ status: 'completed', started_at: 't5', error: null, verification_json: '{}' });
});

it('refuses a step that would go on after the commit', () => {
  // An async function runs at once up to its first await, so the row is already inserted when the
  // promise is refused, and only the rollback removes it.
  const migrate = async () => database.exec("INSERT INTO notes VALUES ('early')");
  expect(() => runner.run(step({ migrate }))).toThrow('cannot return a Promise');
  expect(notes()).toEqual([]);
});

it.each<[Partial<JournalledMigration>, string]>([
  [{ id: ' ' }, 'SQLite migration ID must not be empty'],
  [{ descriptor: { ...descriptor, checksum: 'A'.repeat(64) } }, 'SQLite migration step checksum is invalid'],
  [{ descriptor: { ...descriptor, introducedIn: ' ' } }, 'SQLite migration step introducedIn must not be empty'],
  [{ evidence: { ...evidence, runId: 'r'.repeat(129) } }, 'SQLite migration runId is invalid'],
  [{ evidence: { ...evidence, runId: ' ' } }, 'SQLite migration runId is invalid'],
  [{ evidence: { ...evidence, planHash: 'b' } }, 'SQLite migration planHash is invalid'],
])('writes nothing for %o', (change, message) => {
  // Validation comes before the journal is installed, so not even its table may exist afterwards.
  // The 129 characters are one more than a run id may have.
  expect(() => runner.run(step(change))).toThrow(message);
  expect(database.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'migration_journal'").get()).toBeUndefined();
});

it('takes over journals from before there were checksums', () => {
  database.exec(`
    CREATE TABLE migration_journal (id TEXT NOT NULL PRIMARY KEY, status TEXT NOT NULL, started_at TEXT NOT NULL,
      completed_at TEXT, cursor_json TEXT, verification_json TEXT, error TEXT);
    INSERT INTO migration_journal (id, status, started_at) VALUES ('step', 'completed', 'long ago');
  `);
  expect(runner.run(step())).toBe(false);
  expect(journalRow()).toMatchObject({ started_at: 'long ago', checksum: descriptor.checksum, introduced_in: '0.1.0' });
  // SQLite appends added columns, so the seven of the old table come first.
  expect(Object.keys(journalRow() as object).slice(7)).toEqual([
    'checksum',
    'introduced_in',
    'kind',
    'run_id',
    'plan_hash',
  ]);
});

describe('a step that rebuilds tables to which others refer', () => {
  beforeEach(() => {
    database.exec(`
      CREATE TABLE owners (id TEXT PRIMARY KEY);
      CREATE TABLE things (owner TEXT REFERENCES owners(id));
      INSERT INTO owners VALUES ('a');
      INSERT INTO things VALUES ('a');
    `);
  });
  const rebuild = (rows: string) => () => {
    // With foreign keys on, dropping `owners` would fail while `things` still refers to 'a'.
    database.exec(`DROP TABLE owners; CREATE TABLE owners (id TEXT PRIMARY KEY); INSERT INTO owners VALUES ${rows};`);
  };
  const foreignKeys = () => database.pragma('foreign_keys', { simple: true });

  it('may leave references broken in between, but not at its end', () => {
    // With 'b' alone, the row in `things` has lost its owner. The check runs before the commit, so
    // the earlier `owners` comes back with 'a'.
    expect(() => runner.runWithForeignKeysDisabled(step({ migrate: rebuild("('b')") }))).toThrow(
      'SQLite migration step violated a foreign-key constraint',
    );
    expect(database.prepare('SELECT id FROM owners').pluck().all()).toEqual(['a']);
    expect(foreignKeys()).toBe(1);
    expect(runner.runWithForeignKeysDisabled(step({ migrate: rebuild("('a'), ('b')") }))).toBe(true);
    expect(runner.runWithForeignKeysDisabled(step())).toBe(false);
    expect(foreignKeys()).toBe(1);
  });

  it('leaves foreign keys off where they were off', () => {
    database.pragma('foreign_keys = OFF');
    runner.runWithForeignKeysDisabled(step());
    expect(foreignKeys()).toBe(0);
  });

  it('is refused inside a transaction, where SQLite would ignore the switch', () => {
    database.exec('BEGIN');
    expect(() => runner.runWithForeignKeysDisabled(step())).toThrow('inside an outer transaction');
  });
});
