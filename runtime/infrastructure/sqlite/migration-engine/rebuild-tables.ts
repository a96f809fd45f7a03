import type { SQLiteConnection } from '../connection.js';
import { quotedName, tableRowCount } from './table-facts.js';

/** SQL over the earlier row, for each column that does not simply keep the value of its name. */
export type ColumnValues = Readonly<Record<string, string>>;

export interface LeftOverColumns {
  table: string;
  /** Where the rows still are as they were. */
  earlierTable: string;
  columns: readonly string[];
}

export interface RebuildOptions {
  /** Columns that only one of the definitions has belong together in their order. */
  pairsRenamedColumns?: boolean;
  /** Hears of columns for which the new definition has no place, before they go. */
  onLeftOver?(leftOver: LeftOverColumns): void;
}

/**
 * Gives tables another definition and keeps their rows, in their order. `create` makes the tables anew; it may add indexes
 * and triggers, which go with the earlier table. Foreign keys must be off as soon as there are rows.
 */
export function rebuildTables(
  database: SQLiteConnection,
  tables: Readonly<Record<string, ColumnValues>>,
  create: () => void,
  options: RebuildOptions = {},
): void {
  const filled: string[] = [];
  for (const table of Object.keys(tables)) {
    if (tableRowCount(database, table) > 0) {
      setAside(database, table);
      filled.push(table);
    } else database.exec(`DROP TABLE IF EXISTS ${quotedName(table)};`);
  }
  create();
  for (const table of filled) moveRowsBack(database, table, tables[table]!, options);
}

const earlierName = (table: string) => `${table}_earlier`;

function setAside(database: SQLiteConnection, table: string): void {
  const attached = database
    .prepare<[string], { type: string; name: string }>(
      "SELECT type, name FROM sqlite_schema WHERE tbl_name = ? AND type IN ('index', 'trigger') AND sql IS NOT NULL",
    )
    .all(table);
  for (const { type, name } of attached) database.exec(`DROP ${type} ${quotedName(name)};`);
  // Otherwise everything that refers to the table would follow it to its new name.
  database.exec(`
    PRAGMA legacy_alter_table = ON;
    ALTER TABLE ${quotedName(table)} RENAME TO ${quotedName(earlierName(table))};
    PRAGMA legacy_alter_table = OFF;
  `);
}

function moveRowsBack(
  database: SQLiteConnection,
  table: string,
  values: ColumnValues,
  { pairsRenamedColumns, onLeftOver }: RebuildOptions,
): void {
  const earlierTable = earlierName(table);
  const columns = storedColumns(database, table);
  const earlierColumns = storedColumns(database, earlierTable);
  const renamed = pairsRenamedColumns ? earlierColumns.filter((column) => !columns.includes(column)) : [];
  const filled = columns.flatMap((column) => {
    const earlier = earlierColumns.includes(column) ? column : renamed.shift();
    const value = values[column] ?? (earlier && quotedName(earlier));
    return value ? [{ column, value }] : [];
  });
  const leftOver = earlierColumns.filter((column) => !filled.some(({ value }) => nameIn(value, column)));
  if (leftOver.length) onLeftOver?.({ table, earlierTable, columns: leftOver });

  // Some lists are read in the order in which their rows were written.
  database.exec(`
    INSERT INTO ${quotedName(table)} (${filled.map(({ column }) => quotedName(column)).join()})
    SELECT ${filled.map(({ value }) => value).join()} FROM ${quotedName(earlierTable)} ORDER BY rowid;
  `);
  keepSequence(database, table);
  database.exec(`DROP TABLE ${quotedName(earlierTable)};`);
}

const nameIn = (expression: string, column: string) =>
  expression === quotedName(column) || expression.match(/\w+/g)?.includes(column);

/** Numbers that were given once never come again, although their rows may be gone. */
function keepSequence(database: SQLiteConnection, table: string): void {
  if (!database.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'sqlite_sequence'").get()) return;
  database
    .prepare(
      `UPDATE sqlite_sequence SET seq = (SELECT seq FROM sqlite_sequence WHERE name = @earlier)
       WHERE name = @table AND EXISTS (SELECT 1 FROM sqlite_sequence WHERE name = @earlier)`,
    )
    .run({ table, earlier: earlierName(table) });
}

const storedColumns = (database: SQLiteConnection, table: string): string[] =>
  database.prepare<[string], string>('SELECT name FROM pragma_table_info(?)').pluck().all(table);
