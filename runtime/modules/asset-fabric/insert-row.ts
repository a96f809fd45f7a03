import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';

/** A new row, its columns by name. Table and columns stand in the code and never come from outside. */
export function insertRow(
  database: SQLiteConnection,
  table: string,
  columns: Readonly<Record<string, string | number | null>>,
): void {
  const names = Object.keys(columns);
  database
    .prepare(`INSERT INTO ${table} (${names.join(', ')}) VALUES (${names.map((name) => `@${name}`).join(', ')})`)
    .run(columns);
}
