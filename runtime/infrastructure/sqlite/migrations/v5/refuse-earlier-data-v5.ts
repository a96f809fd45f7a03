import type { SQLiteConnection } from '../../connection.js';
import { tableExists, tableRowCount } from './workspace-migration-quarantine-v5.js';

/**
 * Step 5 builds the tables of schema 5 but does not carry the rows of earlier schemas over yet. Whatever is about to
 * drop or replace a table asks here first, so that no row can be lost.
 */
export function refuseRowsOfEarlierSchemas(database: SQLiteConnection, tables: readonly string[]): void {
  const filled = tables.filter((table) => tableRowCount(database, table) > 0);
  if (filled.length) throw earlierDataError(filled);
}

/** Tables that only earlier releases made; a new database never holds them, not even empty. */
const tablesOfEarlierReleases = [
  'workflow_scheduler_v2_specs',
  'workflow_scheduler_v2_runs',
  'workflow_scheduler_v2_steps',
  'workflow_scheduler_v2_resource_leases',
  'workflow_scheduler_v2_bindings',
  'provider_execution_journal_meta',
  'asset_fabric_schema_state',
  'tool_receipts',
  'artifact_verifications',
];

/** Lets a workspace pass in which nobody has worked yet, whatever schema below 5 it has. */
export function refuseDataOfEarlierSchemas(database: SQLiteConnection): void {
  const left = tablesOfEarlierReleases.filter((table) => tableExists(database, table));
  if (left.length) throw earlierDataError(left);
  const tables = database
    .prepare<[], string>(
      `SELECT name FROM pragma_table_list
       WHERE schema = 'main' AND type = 'table' AND name NOT LIKE 'sqlite_%'
         AND name NOT IN ('metadata', 'migration_journal')
       ORDER BY name`,
    )
    .pluck()
    .all();
  refuseRowsOfEarlierSchemas(database, tables);
}

function earlierDataError(tables: readonly string[]): Error {
  return new Error(
    `This version cannot upgrade workspace data from before schema 5 yet (found ${tables.join(', ')}). ` +
      'The data was left as it is: open it with the version that wrote it, or start this one with another data folder',
  );
}
