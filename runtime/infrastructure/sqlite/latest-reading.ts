import type { SQLiteConnection } from './connection.js';
import { preparedStatement } from './prepared-statement.js';

/** What was read last. It is read again only after something was written. */
export class LatestReading<T> {
  readonly #database: SQLiteConnection;
  readonly #read: () => T;
  #latest?: { changes: number; value: T };

  constructor(database: SQLiteConnection, read: () => T) {
    this.#database = database;
    this.#read = read;
  }

  get(): T {
    // Of this connection, which is the only one that writes.
    const changes = preparedStatement<[], number>(this.#database, 'SELECT total_changes()').pluck().get()!;
    if (this.#latest?.changes === changes) return this.#latest.value;
    const value = this.#read();
    // A rollback takes changes back without counting back.
    this.#latest = this.#database.inTransaction ? undefined : { changes, value };
    return value;
  }
}
