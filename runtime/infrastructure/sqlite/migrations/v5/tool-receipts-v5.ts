/*
 * Rebuilds the receipt and event tables under their schema 5 definition and counts the rows that
 * they hold afterwards.
 */
import type { SQLiteConnection } from '../../connection.js';
import { rebuildTables } from '../../migration-engine/rebuild-tables.js';
import { tableRowCount } from '../../migration-engine/table-facts.js';
import { installToolReceiptSchemaV5 } from './tool-receipt-schema-v5.js';

/** Receipts now name the durable task. Gives how many there are. */
export function rebuildToolReceiptSchemaV5(database: SQLiteConnection): { receipts: number; events: number } {
  // Keys are columns of the new definition, values their earlier names; `tool_events` has no
  // renamed column.
  rebuildTables(database, { tool_receipts: { durable_task_id: 'scheduler_run_id' }, tool_events: {} }, () =>
    installToolReceiptSchemaV5(database),
  );
  return { receipts: tableRowCount(database, 'tool_receipts'), events: tableRowCount(database, 'tool_events') };
}
