import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { preparedStatement } from '../../infrastructure/sqlite/prepared-statement.js';

/** A new row, its columns by name. Table and columns stand in the code and never come from outside. */
export function insertRow(
  database: SQLiteConnection,
  table: string,
  columns: Readonly<Record<string, string | number | null>>,
): void {
  const names = Object.keys(columns);
  const values = names.map(() => '?').join(', ');
  const sql = `INSERT INTO ${table} (${names.join(', ')}) VALUES (${values})`;
  // Values by their place are bound much faster than by name.
  preparedStatement<[(string | number | null)[]]>(database, sql).run(Object.values(columns));
}
