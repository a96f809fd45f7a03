import type { SQLiteConnection } from './connection.js';

/**
 * Writes many rows without these triggers of the database. They are back before the transaction of the caller ends, and
 * a rollback or a crash brings them back, too. Their names stand in the code.
 */
export function withoutTriggers<T>(database: SQLiteConnection, names: readonly string[], write: () => T): T {
  if (!database.inTransaction) throw new Error('Only a transaction brings triggers back after a crash');
  const triggers = database
    .prepare<[string], { name: string; sql: string }>(
      `SELECT name, sql FROM sqlite_schema WHERE type = 'trigger' AND name IN (SELECT value FROM json_each(?))`,
    )
    .all(JSON.stringify(names));
  for (const { name } of triggers) database.exec(`DROP TRIGGER ${name};`);
  try {
    return write();
  } finally {
    // SQLite has rolled back by itself after some failures, such as a full disk.
    if (database.inTransaction) for (const { sql } of triggers) database.exec(sql);
  }
}
