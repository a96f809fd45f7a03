import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';

type Value = string | number | null;

/** The few forms in which the repositories of this module use a statement. Values are bound in their order. */
export class SQLiteStatements {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  row<Row>(sql: string, ...values: Value[]): Row | undefined {
    return this.#database.prepare<Value[], Row>(sql).get(...values);
  }

  rows<Row>(sql: string, ...values: Value[]): Row[] {
    return this.#database.prepare<Value[], Row>(sql).all(...values);
  }

  /** The only column of the first row. */
  value<Column = string>(sql: string, ...values: Value[]): Column | undefined {
    return this.#database
      .prepare<Value[], Column>(sql)
      .pluck()
      .get(...values);
  }

  /** The only column of all rows. */
  values<Column = string>(sql: string, ...values: Value[]): Column[] {
    return this.#database
      .prepare<Value[], Column>(sql)
      .pluck()
      .all(...values);
  }

  exists(sql: string, ...values: Value[]): boolean {
    return this.row(sql, ...values) !== undefined;
  }

  /** Whether a row changed. */
  change(sql: string, ...values: Value[]): boolean {
    return this.#database.prepare(sql).run(...values).changes > 0;
  }
}
