import type { SQLiteConnection } from './connection.js';

/** A moment in the life of the database. */
export interface RowChangePosition {
  number: number;
  /** Other connections, whose writes the log does not see, change the first; new table definitions, the second. */
  versions: string;
}

/** Older changes are forgotten. */
const maximumChanges = 100_000;

/**
 * Which rows of these tables were written through this connection. The database itself notes them, beside its data, so a
 * write that is rolled back is forgotten with the rest of its transaction.
 */
export class RowChangeLog {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection, tables: readonly string[]) {
    if (database.inTransaction)
      throw new Error('A row change log would be lost with the transaction that it begins in');
    this.#database = database;
    database.exec(`
      CREATE TEMP TABLE IF NOT EXISTS row_changes (number INTEGER PRIMARY KEY, table_name TEXT, row_number INTEGER);
      ${tables.map(triggers).join('\n')}`);
  }

  /** Now. Nothing in a transaction, whose changes may still be taken back. */
  position(): RowChangePosition | undefined {
    if (this.#database.inTransaction) return undefined;
    const number = this.#newest();
    // The newest stays, because the numbers go on from it.
    this.#database.prepare('DELETE FROM temp.row_changes WHERE number <= ?').run(number - maximumChanges);
    return { number, versions: this.#versions() };
  }

  /**
   * The row numbers by table, each list as JSON, with those of deleted rows. Nothing when not every change since then is
   * known.
   */
  listSince({ number, versions }: RowChangePosition): Map<string, string> | undefined {
    if (versions !== this.#versions() || number < this.#newest() - maximumChanges) return undefined;
    const changes = this.#database
      .prepare<[number], [table: string, rowNumbers: string]>(
        `SELECT table_name, json_group_array(DISTINCT row_number) FROM temp.row_changes WHERE number > ?
         GROUP BY table_name`,
      )
      .raw();
    return new Map(changes.all(number));
  }

  #newest(): number {
    return this.#database.prepare<[], number>('SELECT coalesce(max(number), 0) FROM temp.row_changes').pluck().get()!;
  }

  #versions(): string {
    return ['data_version', 'schema_version'].map((name) => this.#database.pragma(name, { simple: true })).join();
  }
}

function triggers(table: string): string {
  const trigger = (event: string, row: 'new' | 'old') => `
    CREATE TEMP TRIGGER IF NOT EXISTS note_${event}_${table} AFTER ${event} ON main.${table} BEGIN
      INSERT INTO row_changes (table_name, row_number) VALUES ('${table}', ${row}.rowid);
    END;`;
  return trigger('insert', 'new') + trigger('update', 'new') + trigger('delete', 'old');
}
