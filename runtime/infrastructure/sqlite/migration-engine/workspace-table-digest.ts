import { createHash } from 'node:crypto';
import type { SQLiteConnection } from '../connection.js';
import type { SQLiteRow } from '../record-mappers.js';

export interface WorkspaceTableDigest {
  table: string;
  rowCount: number;
  digest: string;
}

/** The same for the same rows, in whatever order they stand. `undefined` without such a table. */
export function digestWorkspaceTable(database: SQLiteConnection, table: string): WorkspaceTableDigest | undefined {
  return hasTable(database, table) ? digestRows(database, table, '*') : undefined;
}

/** The same over some columns only: it tells that no row was lost where the others may change. */
export function digestWorkspaceTableIdentity(
  database: SQLiteConnection,
  table: string,
  identityColumns: readonly string[],
): WorkspaceTableDigest | undefined {
  if (!hasTable(database, table)) return undefined;
  if (!identityColumns.length) throw new Error(`Workspace table ${table} identity columns cannot be empty`);
  return digestRows(database, table, identityColumns.map(quotedIdentifier).join(', '));
}

/**
 * One text for a row, its columns sorted by name. Read the row with `safeIntegers`, or integers beyond 2^53 arrive
 * rounded.
 */
export function canonicalRow(row: SQLiteRow): string {
  const members = Object.keys(row)
    .sort()
    .map((column) => `${JSON.stringify(column)}:${canonicalValue(row[column])}`);
  return `{${members.join(',')}}`;
}

function canonicalValue(value: unknown): string {
  if (value instanceof Uint8Array) return JSON.stringify({ blobBase64: Buffer.from(value).toString('base64') });
  if (typeof value !== 'bigint') return JSON.stringify(value);
  return Number.isSafeInteger(Number(value)) ? value.toString() : JSON.stringify({ integer: value.toString() });
}

/** Longer values are not kept in memory: the undo snapshots of one canvas alone can take hundreds of megabytes. */
const keptLength = 1_000;

interface SortableRow {
  /** The whole canonical text, or its beginning when `rowId` says where the rest is. */
  text: string;
  rowId?: bigint;
}

function digestRows(database: SQLiteConnection, table: string, columns: string): WorkspaceTableDigest {
  const source = quotedIdentifier(table);
  // Tables without row ids are SQLite's own small ones; their rows are kept whole.
  const rowId = hasRowIds(database, table) ? 'rowid' : 'NULL';
  const allRows = database.prepare<[], SQLiteRow>(`SELECT ${rowId} AS "${rowIdName}", ${columns} FROM ${source}`);
  const rowById = database.prepare<[bigint], SQLiteRow>(`SELECT ${columns} FROM ${source} WHERE ${rowId} = ?`);
  allRows.safeIntegers();
  rowById.safeIntegers();

  const rows: SortableRow[] = [];
  for (const { [rowIdName]: id, ...row } of allRows.iterate()) {
    const isKept = typeof id !== 'bigint' || !Object.values(row).some(isLong);
    rows.push(isKept ? { text: canonicalRow(row) } : { text: canonicalBeginning(row), rowId: id });
  }
  const wholeText = ({ text, rowId }: SortableRow) => (rowId === undefined ? text : canonicalRow(rowById.get(rowId)!));
  rows.sort((left, right) => compare(left.text, right.text) || compare(wholeText(left), wholeText(right)));

  const hash = createHash('sha256');
  for (const row of rows) hash.update(`${wholeText(row)}\n`);
  return { table, rowCount: rows.length, digest: hash.digest('hex') };
}

/** No column can have this name by accident. */
const rowIdName = ' row id ';

const isLong = (value: unknown): value is string | Buffer =>
  (typeof value === 'string' || Buffer.isBuffer(value)) && value.length > keptLength;

/** Exact, although values are cut first: a value that was cut fills the rest of the beginning by itself. */
function canonicalBeginning(row: SQLiteRow): string {
  const cut = Object.entries(row).map(([column, value]) => [
    column,
    isLong(value) ? value.slice(0, keptLength) : value,
  ]);
  return canonicalRow(Object.fromEntries(cut)).slice(0, keptLength);
}

/** By UTF-16 code units, as `sort` does by default. */
function compare(left: string, right: string): number {
  if (left === right) return 0;
  return left < right ? -1 : 1;
}

function hasTable(database: SQLiteConnection, table: string): boolean {
  return database.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?").get(table) !== undefined;
}

function hasRowIds(database: SQLiteConnection, table: string): boolean {
  return database.prepare("SELECT wr FROM pragma_table_list(?) WHERE schema = 'main'").pluck().get(table) === 0;
}

const quotedIdentifier = (name: string) => `"${name.replaceAll('"', '""')}"`;
