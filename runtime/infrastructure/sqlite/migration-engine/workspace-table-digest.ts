import { createHash } from 'node:crypto';
import type { SQLiteConnection } from '../connection.js';
import type { SQLiteRow } from '../record-mappers.js';
import { quotedName, tableExists } from './table-facts.js';

export interface WorkspaceTableDigest {
  table: string;
  rowCount: number;
  digest: string;
}

/** Digests a table: the same for the same rows, in whatever order they stand. `undefined` without such a table. */
export function digestWorkspaceTable(database: SQLiteConnection, table: string): WorkspaceTableDigest | undefined {
  return tableExists(database, table) ? digestRows(database, table, shownColumns(database, table)) : undefined;
}

/** Digests some columns only: it tells that no row was lost where the others may change. */
export function digestWorkspaceTableIdentity(
  database: SQLiteConnection,
  table: string,
  identityColumns: readonly string[],
): WorkspaceTableDigest | undefined {
  if (!tableExists(database, table)) return undefined;
  if (!identityColumns.length) throw new Error(`Workspace table ${table} identity columns cannot be empty`);
  return digestRows(database, table, identityColumns);
}

/**
 * One text for a row, its columns sorted by name. Read the row with `safeIntegers`, or integers beyond 2^53 arrive
 * rounded.
 */
export function canonicalRow(row: SQLiteRow): string {
  const columns = Object.keys(row).sort();
  return canonicalText(
    columns,
    columns.map((column) => row[column]),
  );
}

/** Every row as its canonical text, in the order of the digest. The table may be written to meanwhile, not its rows. */
export function* canonicalRowsInOrder(database: SQLiteConnection, table: string): Generator<string> {
  const { rows, wholeText } = sortRows(database, table, shownColumns(database, table));
  for (const row of rows) yield wholeText(row);
}

function digestRows(
  database: SQLiteConnection,
  table: string,
  unsortedColumns: readonly string[],
): WorkspaceTableDigest {
  const columns = unsortedColumns.toSorted();
  const { rows } = sortRows(database, table, columns);
  // SQLite writes long texts as JSON itself: to make strings of them here would take ten times as long.
  const longRow = database
    .prepare<[bigint], unknown[]>(
      `SELECT ${columns.map((name) => `CASE WHEN NOT ${isLongText(name)} THEN ${quotedName(name)} END`).join()},
              ${columns.map((name) => `CASE WHEN ${isLongText(name)} THEN CAST(json_quote(${quotedName(name)}) AS BLOB) END`).join()}
       FROM ${quotedName(table)} WHERE ${rowIdOf(database, table)} = ?`,
    )
    .raw()
    .safeIntegers();

  const hash = createHash('sha256');
  for (const { rowId, beginning } of rows) {
    if (rowId === undefined) {
      hash.update(`${beginning}\n`);
      continue;
    }
    const values = longRow.get(rowId)!;
    for (const [index, name] of columns.entries()) {
      hash.update(`${index ? ',' : '{'}${JSON.stringify(name)}:`);
      hash.update((values[columns.length + index] as Buffer | null) ?? canonicalValue(values[index]));
    }
    hash.update('}\n');
  }
  return { table, rowCount: rows.length, digest: hash.digest('hex') };
}

/**
 * Longer values stay in the database while the rows are put in order: the undo snapshots of one canvas alone can take
 * hundreds of megabytes.
 */
const keptLength = 1_000;
const mostBytesOfCharacter = 4;

interface SortableRow {
  /** The whole canonical text, or its first characters when `rowId` says where the rest is. */
  beginning: string;
  rowId?: bigint;
}

interface SortedRows {
  rows: SortableRow[];
  wholeText(row: SortableRow): string;
}

function sortRows(database: SQLiteConnection, table: string, unsortedColumns: readonly string[]): SortedRows {
  const columns = unsortedColumns.toSorted();
  const source = quotedName(table);
  const rowId = rowIdOf(database, table);
  // Without row ids, which only small tables of SQLite's own lack, there is no way back to a row.
  const isLongRow = rowId === 'NULL' ? 'FALSE' : columns.map(isLong).join(' OR ');
  const allRows = database
    .prepare<[], [id: bigint | null, isLong: bigint, ...values: unknown[]]>(
      `SELECT ${rowId}, ${isLongRow}, ${columns.map(rowId === 'NULL' ? quotedName : firstCharacters).join()}
       FROM ${source}`,
    )
    .raw()
    .safeIntegers();
  const wholeRow = database
    .prepare<[bigint], unknown[]>(`SELECT ${columns.map(quotedName).join()} FROM ${source} WHERE ${rowId} = ?`)
    .raw()
    .safeIntegers();

  const rows: SortableRow[] = [];
  for (const [id, hasLongValue, ...values] of allRows.iterate()) {
    const text = canonicalText(columns, values);
    // Exact, although values were cut first: one that was cut fills the rest of the beginning by itself.
    if (id !== null && hasLongValue) rows.push({ beginning: text.slice(0, keptLength), rowId: id });
    else rows.push({ beginning: text });
  }
  const wholeText = (row: SortableRow) =>
    row.rowId === undefined ? row.beginning : canonicalText(columns, wholeRow.get(row.rowId)!);
  rows.sort((left, right) => {
    if (left.rowId === undefined && right.rowId === undefined) return compare(left.beginning, right.beginning);
    return (
      compare(left.beginning.slice(0, keptLength), right.beginning.slice(0, keptLength)) ||
      compare(wholeText(left), wholeText(right))
    );
  });
  return { rows, wholeText };
}

const isLong = (column: string) => {
  const name = quotedName(column);
  return `(typeof(${name}) IN ('text', 'blob') AND octet_length(${name}) > ${keptLength})`;
};
const isLongText = (column: string) => `(typeof(${quotedName(column)}) = 'text' AND ${isLong(column)})`;

/** Cut as bytes, because SQLite ends a text at a NUL character when it counts its characters. */
function firstCharacters(column: string): string {
  const name = quotedName(column);
  const cut = `substr(CAST(${name} AS BLOB), 1, ${keptLength * mostBytesOfCharacter})`;
  return `CASE WHEN NOT ${isLong(column)} THEN ${name} WHEN typeof(${name}) = 'text' THEN CAST(${cut} AS TEXT) ELSE ${cut} END`;
}

/** The columns must be sorted. */
function canonicalText(columns: readonly string[], values: readonly unknown[]): string {
  const members = columns.map((column, index) => `${JSON.stringify(column)}:${canonicalValue(values[index])}`);
  return `{${members.join(',')}}`;
}

function canonicalValue(value: unknown): string {
  if (value instanceof Uint8Array) return JSON.stringify({ blobBase64: Buffer.from(value).toString('base64') });
  if (typeof value !== 'bigint') return JSON.stringify(value);
  return Number.isSafeInteger(Number(value)) ? value.toString() : JSON.stringify({ integer: value.toString() });
}

/** Compares by UTF-16 code units, as `sort` does by default. */
function compare(left: string, right: string): number {
  if (left === right) return 0;
  return left < right ? -1 : 1;
}

/** What `SELECT *` shows. */
function shownColumns(database: SQLiteConnection, table: string): string[] {
  return database
    .prepare<[string], string>('SELECT name FROM pragma_table_xinfo(?) WHERE hidden <> 1')
    .pluck()
    .all(table);
}

function rowIdOf(database: SQLiteConnection, table: string): 'rowid' | 'NULL' {
  const isWithout = database.prepare("SELECT wr FROM pragma_table_list(?) WHERE schema = 'main'").pluck().get(table);
  return isWithout === 0 ? 'rowid' : 'NULL';
}
