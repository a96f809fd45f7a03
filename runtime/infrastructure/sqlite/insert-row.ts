import type { Statement } from 'better-sqlite3';
import type { SQLiteConnection } from './connection.js';

/** The statements of each table, which differ by the columns that they name. */
const inserts = new WeakMap<SQLiteConnection, Map<string, InsertStatement[]>>();

interface InsertStatement {
  names: readonly string[];
  statement: Statement<[(string | number | null)[]]>;
}

/** A new row, its columns by name. Table and columns stand in the code and never come from outside. */
export function insertRow(
  database: SQLiteConnection,
  table: string,
  columns: Readonly<Record<string, string | number | null>>,
): void {
  // Values by their place are bound much faster than by name.
  insertStatement(database, table, Object.keys(columns)).run(Object.values(columns));
}

/** Thousands of rows have the same columns: to put the text together again would take as long as to write some of them. */
function insertStatement(database: SQLiteConnection, table: string, names: string[]): InsertStatement['statement'] {
  const ofDatabase = inserts.get(database) ?? new Map<string, InsertStatement[]>();
  inserts.set(database, ofDatabase);
  const ofTable = ofDatabase.get(table) ?? [];
  ofDatabase.set(table, ofTable);
  const known = ofTable.find(
    (insert) => insert.names.length === names.length && insert.names.every((name, index) => name === names[index]),
  );
  if (known) return known.statement;
  const sql = `INSERT INTO ${table} (${names.join(', ')}) VALUES (${names.map(() => '?').join(', ')})`;
  const statement = database.prepare<[(string | number | null)[]]>(sql);
  ofTable.push({ names, statement });
  return statement;
}
