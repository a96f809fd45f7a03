import Database from 'better-sqlite3';

/**
 * A connection to the database. Its own `transaction()` is not for us: a nested call makes a savepoint there, while our
 * units of work join. Use `withSQLiteTransaction`.
 */
export type SQLiteConnection = Database.Database;

const journalModes = ['WAL', 'DELETE', 'TRUNCATE', 'PERSIST', 'MEMORY', 'OFF'] as const;

export interface SQLiteOpenOptions {
  /** How long SQLite waits for a locked database, 0 to 60000 milliseconds. */
  busyTimeoutMs?: number;
  journalMode?: (typeof journalModes)[number];
  foreignKeys?: boolean;
}

/** The only place that opens a database for writing; whoever opens it closes it. */
export function openSQLiteConnection(databasePath: string, options: SQLiteOpenOptions = {}): SQLiteConnection {
  const { busyTimeoutMs = 5000, journalMode = 'WAL', foreignKeys = true } = options;
  if (!databasePath.trim()) throw new Error('SQLite databasePath cannot be empty');
  if (!Number.isSafeInteger(busyTimeoutMs) || busyTimeoutMs < 0 || busyTimeoutMs > 60_000) {
    throw new Error('SQLite busyTimeoutMs must be a safe integer from 0 to 60000');
  }
  // SQLite takes an unknown mode silently and keeps the old one; and the name goes into the statement as it is.
  if (!journalModes.includes(journalMode)) {
    throw new Error(`SQLite journalMode must be one of ${journalModes.join(', ')}`);
  }

  const database = new Database(databasePath);
  try {
    database.exec(`PRAGMA busy_timeout = ${busyTimeoutMs};`);
    database.exec(`PRAGMA journal_mode = ${journalMode};`);
    database.exec(`PRAGMA foreign_keys = ${foreignKeys ? 'ON' : 'OFF'};`);
    // The driver is compiled with NORMAL for WAL, where a power cut takes back commits that callers were told of.
    database.exec('PRAGMA synchronous = FULL;');
    // Every statement that fires a trigger keeps notes to undo itself. Meant for a file, they begin with 64 KB of memory,
    // which some processes take from the system and give back each time: that took fifty times as long as the statement.
    database.exec('PRAGMA temp_store = MEMORY;');
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}

/** Raises when the file is not a sound database. Changes nothing in it. */
export function verifySQLiteDatabaseFile(databasePath: string): void {
  const database = new Database(databasePath, { readonly: true });
  try {
    database.exec('PRAGMA busy_timeout = 5000;');
    const firstRow = database.prepare<[], Record<string, unknown>>('PRAGMA integrity_check').get();
    if (!Object.values(firstRow ?? {}).includes('ok')) throw new Error('SQLite snapshot integrity_check failed');
  } finally {
    database.close();
  }
}

export interface SQLiteTransactionOptions {
  /** How an outermost transaction begins: `immediate` takes the write lock at once, `deferred` suits readers. */
  mode?: 'immediate' | 'deferred';
  /** Inside an open transaction: `join` leaves commit and rollback to it, `savepoint` can undo its own writes alone. */
  nesting?: 'join' | 'savepoint';
}

/** Runs the operation atomically and gives its result. */
export function withSQLiteTransaction<T>(
  database: SQLiteConnection,
  operation: () => T,
  { mode = 'immediate', nesting = 'join' }: SQLiteTransactionOptions = {},
): T {
  if (!database.inTransaction) return runInNewTransaction(database, operation, mode);
  return nesting === 'join' ? runSynchronously(operation) : runInSavepoint(database, operation);
}

/** The form for writers: inside a transaction it joins. */
export function withImmediateTransaction<T>(database: SQLiteConnection, operation: () => T): T {
  return withSQLiteTransaction(database, operation, { mode: 'immediate', nesting: 'join' });
}

function runInNewTransaction<T>(database: SQLiteConnection, operation: () => T, mode: 'immediate' | 'deferred'): T {
  database.exec(mode === 'deferred' ? 'BEGIN;' : 'BEGIN IMMEDIATE;');
  try {
    const result = runSynchronously(operation);
    database.exec('COMMIT;');
    return result;
  } catch (error) {
    // SQLite has rolled back by itself after some failures, such as a full disk.
    if (database.inTransaction) undo(database, 'ROLLBACK;');
    throw error;
  }
}

/** Counts for all connections of the process, so that a name never comes twice. */
let savepointOrdinal = 0;

interface Savepoint {
  outer: Savepoint | undefined;
  isUndone: boolean;
}

const innermostSavepoints = new WeakMap<SQLiteConnection, Savepoint | undefined>();

/** Gives the question whether a savepoint that is open now was undone since, and with it what is written now. */
export function watchOpenSavepoints(database: SQLiteConnection): () => boolean {
  const innermost = innermostSavepoints.get(database);
  return () => {
    for (let savepoint = innermost; savepoint; savepoint = savepoint.outer) if (savepoint.isUndone) return true;
    return false;
  };
}

function runInSavepoint<T>(database: SQLiteConnection, operation: () => T): T {
  savepointOrdinal += 1;
  const name = `ambrel_adapter_${savepointOrdinal}`;
  const savepoint: Savepoint = { outer: innermostSavepoints.get(database), isUndone: false };
  database.exec(`SAVEPOINT ${name};`);
  innermostSavepoints.set(database, savepoint);
  try {
    const result = runSynchronously(operation);
    database.exec(`RELEASE SAVEPOINT ${name};`);
    return result;
  } catch (error) {
    savepoint.isUndone = true;
    if (database.inTransaction) undo(database, `ROLLBACK TO SAVEPOINT ${name}; RELEASE SAVEPOINT ${name};`);
    throw error;
  } finally {
    innermostSavepoints.set(database, savepoint.outer);
  }
}

/** Runs an operation inside a transaction: a promise would go on writing after the end. */
export function runSynchronously<T>(operation: () => T): T {
  const result = operation();
  if (isThenable(result)) throw new Error('A synchronous SQLite transaction cannot return a Promise');
  return result;
}

function isThenable(value: unknown): boolean {
  return (
    ((typeof value === 'object' && value !== null) || typeof value === 'function') &&
    typeof (value as { then?: unknown }).then === 'function'
  );
}

function undo(database: SQLiteConnection, statements: string): void {
  try {
    database.exec(statements);
  } catch {
    // The failure that made us undo is thrown next, and it is the one that says what went wrong.
  }
}
