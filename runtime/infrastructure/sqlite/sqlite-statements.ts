import type { SQLiteConnection } from './connection.js';
import { preparedStatement } from './prepared-statement.js';

type Value = string | number | null;

/** The few forms in which repositories use a statement. Values are bound in their order. */
export class SQLiteStatements {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  row<Row>(sql: string, ...values: Value[]): Row | undefined {
    return preparedStatement<Value[], Row>(this.#database, sql).get(...values);
  }

  rows<Row>(sql: string, ...values: Value[]): Row[] {
    return preparedStatement<Value[], Row>(this.#database, sql).all(...values);
  }

  /** The only column of the first row. */
  value<Column = string>(sql: string, ...values: Value[]): Column | undefined {
    return preparedStatement<Value[], Column>(this.#database, sql)
      .pluck()
      .get(...values);
  }

  /** The only column of all rows. */
  values<Column = string>(sql: string, ...values: Value[]): Column[] {
    return preparedStatement<Value[], Column>(this.#database, sql)
      .pluck()
      .all(...values);
  }

  exists(sql: string, ...values: Value[]): boolean {
    return this.row(sql, ...values) !== undefined;
  }

  /** Whether a row changed. */
  change(sql: string, ...values: Value[]): boolean {
    return preparedStatement<Value[]>(this.#database, sql).run(...values).changes > 0;
  }
}
