import { openSQLiteConnection, type SQLiteConnection, withImmediateTransaction } from '../connection.js';
import { rebuildTables } from '../migration-engine/rebuild-tables.js';
import { withoutForeignKeys } from '../migration-engine/without-foreign-keys.js';
import { installNewWorkspace, installWorkspaceRules } from './install-new-workspace.js';
import { dropProjectPackageTriggers } from './v5/workspace-schema-v5.js';

interface SchemaObject {
  type: string;
  name: string;
  sql: string;
}

/**
 * Gives an upgraded workspace the schema of a new one: columns that were added later stand at the end of its tables, and
 * indexes of earlier releases may be missing. Changes nothing the second time.
 */
export function adoptNewWorkspaceSchema(database: SQLiteConnection): void {
  const model = openSQLiteConnection(':memory:');
  try {
    installNewWorkspace(model);
    installWorkspaceRules(model, new Date().toISOString());
    const expected = readObjects(model);
    const reordered = expected.filter(
      ({ type, name }) => type === 'table' && isReordered(columnNames(model, name), columnNames(database, name)),
    );
    withoutForeignKeys(database, () =>
      withImmediateTransaction(database, () => {
        if (reordered.length) dropProjectPackageTriggers(database);
        rebuildTables(database, Object.fromEntries(reordered.map(({ name }) => [name, {}])), () => {
          for (const { sql } of reordered) database.exec(sql);
        });
        const present = new Set(readObjects(database).map(({ name }) => name));
        for (const { name, sql } of expected) if (!present.has(name)) database.exec(sql);
      }),
    );
  } finally {
    model.close();
  }
}

/** The objects in the order in which they were made, so that none comes before what it needs. */
const readObjects = (database: SQLiteConnection): SchemaObject[] =>
  database
    .prepare<[], SchemaObject>(
      `SELECT type, name, sql FROM sqlite_schema
       WHERE sql IS NOT NULL AND name NOT LIKE 'sqlite_%'
         AND name NOT IN (SELECT name FROM pragma_table_list WHERE type = 'shadow')
       ORDER BY type <> 'table', rowid`,
    )
    .all();

const columnNames = (database: SQLiteConnection, table: string): string[] =>
  database.prepare<[string], string>('SELECT name FROM pragma_table_info(?)').pluck().all(table);

/** A table with other columns is left alone: nobody here knows what they are for. */
const isReordered = (expected: string[], present: string[]): boolean =>
  expected.join() !== present.join() && expected.toSorted().join() === present.toSorted().join();
