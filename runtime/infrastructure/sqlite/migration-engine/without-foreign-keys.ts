import type { SQLiteConnection } from '../connection.js';

/** Does work that rebuilds tables to which others refer. Not inside a transaction: SQLite ignores the switch there. */
export function withoutForeignKeys<Result>(database: SQLiteConnection, work: () => Result): Result {
  const wereOn = database.pragma('foreign_keys', { simple: true }) === 1;
  database.exec('PRAGMA foreign_keys = OFF;');
  try {
    return work();
  } finally {
    database.exec(`PRAGMA foreign_keys = ${wereOn ? 'ON' : 'OFF'};`);
  }
}
