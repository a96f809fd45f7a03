import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';

/** Reads again only after something was written: catalogs are asked for several times with each change. */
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
    const changes = this.#database.prepare<[], number>('SELECT total_changes()').pluck().get()!;
    if (this.#latest?.changes === changes) return this.#latest.value;
    const value = this.#read();
    // A rollback takes changes back without counting back.
    this.#latest = this.#database.inTransaction ? undefined : { changes, value };
    return value;
  }
}
