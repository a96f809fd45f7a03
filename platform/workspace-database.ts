import { existsSync, readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';

/**
 * Looks into the workspace database and leaves the folder as it was. A connection that may not write would leave side files
 * behind; one that may removes them, but it would also write into the database what a crash has left in its log. A journal
 * of half a transaction is another matter: nobody can read the database before SQLite has taken that back.
 */
export function readWorkspaceDatabase<Result>(path: string, read: (database: Database.Database) => Result): Result {
  const database = openForReading(path);
  try {
    return read(database);
  } finally {
    database.close();
  }
}

function openForReading(path: string): Database.Database {
  const readonly = existsSync(`${path}-wal`);
  const database = new Database(path, { readonly, fileMustExist: true, timeout: 5_000 });
  database.pragma('query_only = ON');
  return database;
}

/** Where databases are kept beside the one in use. */
export const keptDatabaseFolders = { backups: 'backups', damaged: 'damaged' } as const;

/** All to which the user may go back, and those that were set aside because they are damaged. */
export function keptWorkspaceDatabases(databasePath: string): { path: string; isDamaged: boolean }[] {
  return Object.values(keptDatabaseFolders).flatMap((folder) => {
    const root = join(dirname(databasePath), folder);
    const names = existsSync(root) ? readdirSync(root, { recursive: true, encoding: 'utf8' }) : [];
    return names
      .filter((name) => name.endsWith('.sqlite'))
      .map((name) => ({ path: join(root, name), isDamaged: folder === keptDatabaseFolders.damaged }));
  });
}

/** Copies the database as it is now, with what still stands in its log, and checks the copy. */
export async function copyWorkspaceDatabase(source: string, target: string): Promise<void> {
  const database = openForReading(source);
  try {
    await database.backup(target);
  } finally {
    database.close();
  }
  verifyDatabase(target);
}

/** Reads the whole file, and raises when it is not a sound database. */
export function verifyDatabase(path: string): void {
  const findings = readWorkspaceDatabase(path, (database) => database.pragma('integrity_check', { simple: true }));
  if (findings !== 'ok') throw Object.assign(new Error('SQLite integrity_check failed'), { code: 'SQLITE_CORRUPT' });
}

/** A first start that was interrupted leaves a database without tables. */
export function hasWorkspaceData(path: string): boolean {
  return existsSync(path) && readWorkspaceDatabase(path, hasTables);
}

const hasTables = (database: Database.Database) => database.prepare('SELECT 1 FROM sqlite_schema').get() !== undefined;
