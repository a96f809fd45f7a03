import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';

/** Whoever comes upon something may be in the middle of a change, which must not take the notice back with it. */
export function tellLater(database: SQLiteConnection, tell: () => void): void {
  setImmediate(() => {
    if (!database.open) return;
    try {
      tell();
    } catch (error) {
      console.error('A notice for the user could not be written', error);
    }
  });
}
