/*
 * Runs an operation in a transaction of its own, committed when the operation returns or earlier
 * when it asks for that; an error before the commit takes the changes back.
 */
import type { FilesystemCheckpoint } from '../../kernel/filesystem-checkpoint.js';
import { runSynchronously, type SQLiteConnection } from './connection.js';

export class SQLiteFilesystemCheckpoint implements FilesystemCheckpoint {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  run<T>(operation: (transaction: { commit(): void }) => T): T {
    const database = this.#database;
    if (database.inTransaction) {
      throw new Error('Filesystem checkpoint cannot join an existing SQLite transaction');
    }
    database.exec('BEGIN IMMEDIATE;');
    let active = true;
    // After an early commit, an error in the operation is still thrown, but the changes stay. The
    // commit at the end then does nothing.
    const commit = () => {
      if (!active) return;
      database.exec('COMMIT;');
      active = false;
    };
    try {
      const result = runSynchronously(() => operation({ commit }));
      commit();
      return result;
    } catch (error) {
      // Not when SQLite has rolled back by itself: a second ROLLBACK would hide the cause behind its own failure.
      if (active && database.inTransaction) database.exec('ROLLBACK;');
      throw error;
    }
  }
}
