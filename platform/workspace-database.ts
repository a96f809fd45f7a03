import { existsSync } from 'node:fs';
import Database from 'better-sqlite3';

/**
 * Looks into the workspace database and leaves the folder as it was. A connection that may not write would leave side files
 * behind; one that may removes them, but it would also write into the database what a crash has left in its log. A journal
 * of half a transaction is another matter: nobody can read the database before SQLite has taken that back.
 */
export function readWorkspaceDatabase<Result>(path: string, read: (database: Database.Database) => Result): Result {
  const readonly = existsSync(`${path}-wal`);
  const database = new Database(path, { readonly, fileMustExist: true, timeout: 5_000 });
  try {
    database.pragma('query_only = ON');
    return read(database);
  } finally {
    database.close();
  }
}

/** A first start that was interrupted leaves a database without tables. */
export function hasWorkspaceData(path: string): boolean {
  return existsSync(path) && readWorkspaceDatabase(path, hasTables);
}

const hasTables = (database: Database.Database) => database.prepare('SELECT 1 FROM sqlite_schema').get() !== undefined;
