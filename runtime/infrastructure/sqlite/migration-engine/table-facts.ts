import type { SQLiteConnection } from '../connection.js';

export function tableExists(database: SQLiteConnection, table: string): boolean {
  return (
    database.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?").pluck().get(table) !== undefined
  );
}

/** 0 for a table that does not exist. */
export function tableRowCount(database: SQLiteConnection, table: string): number {
  if (!tableExists(database, table)) return 0;
  return database
    .prepare<[], number>(`SELECT count(*) FROM ${quotedName(table)}`)
    .pluck()
    .get()!;
}

/** Hidden and generated columns count too. Empty for a table that does not exist. */
export function tableColumns(database: SQLiteConnection, table: string): ReadonlySet<string> {
  return new Set(database.prepare<[string], string>('SELECT name FROM pragma_table_xinfo(?)').pluck().all(table));
}

/** The name of a table or column, as statements take it. */
export const quotedName = (name: string) => `"${name.replaceAll('"', '""')}"`;
