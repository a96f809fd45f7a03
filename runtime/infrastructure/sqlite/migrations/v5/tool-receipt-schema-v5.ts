/*
 * Creates the two tables that hold tool receipts and their events, and lets a caller check that a
 * database has them. The install adds just what is absent, so running it again changes nothing,
 * but a table that already stands under one of these names keeps its old shape. The check
 * therefore looks at columns as well as tables, and throws one error that lists everything it
 * misses.
 */
import type { SQLiteConnection } from '../../connection.js';
import { tableColumns } from '../../migration-engine/table-facts.js';

export const toolReceiptSchemaV5Tables: readonly string[] = Object.freeze(['tool_receipts', 'tool_events']);

/** One receipt for each tool invocation of a durable task, with its event log. */
export function installToolReceiptSchemaV5(database: SQLiteConnection): void {
  // A task item can have one receipt at most, because the pair of task and item is unique.
  // Deleting a receipt takes its events along, which SQLite does only while foreign keys are
  // enabled on the connection.
  database.exec(`
CREATE TABLE IF NOT EXISTS tool_receipts (
  id TEXT PRIMARY KEY,
  invocation_id TEXT NOT NULL UNIQUE,
  durable_task_id TEXT NOT NULL,
  item_id TEXT NOT NULL,
  session_id TEXT NOT NULL,
  attempt INTEGER NOT NULL CHECK (attempt >= 1),
  capability TEXT NOT NULL,
  spec_version INTEGER NOT NULL CHECK (spec_version >= 1),
  adapter_id TEXT NOT NULL,
  adapter_version TEXT NOT NULL,
  adapter_digest TEXT NOT NULL,
  input_hash TEXT NOT NULL,
  manifest_json TEXT NOT NULL,
  manifest_hash TEXT NOT NULL,
  policy_version TEXT NOT NULL,
  approval_id TEXT,
  effect_key TEXT NOT NULL,
  phase TEXT NOT NULL CHECK (phase IN (
    'prepared', 'awaiting_approval', 'running', 'waiting_external', 'staging', 'validating', 'publishing',
    'cancel_requested', 'completed', 'failed', 'cancelled', 'needs_attention'
  )),
  revision INTEGER NOT NULL CHECK (revision >= 0),
  fence_generation INTEGER NOT NULL CHECK (fence_generation >= 1),
  lease_owner TEXT NOT NULL,
  lease_token TEXT NOT NULL,
  lease_expires_at_ms INTEGER NOT NULL,
  result_json TEXT,
  error_json TEXT,
  created_at_ms INTEGER NOT NULL,
  updated_at_ms INTEGER NOT NULL,
  UNIQUE (durable_task_id, item_id)
);

CREATE TABLE IF NOT EXISTS tool_events (
  receipt_id TEXT NOT NULL REFERENCES tool_receipts(id) ON DELETE CASCADE,
  sequence INTEGER NOT NULL CHECK (sequence >= 1),
  type TEXT NOT NULL,
  payload_json TEXT,
  created_at_ms INTEGER NOT NULL,
  PRIMARY KEY (receipt_id, sequence)
);

CREATE INDEX IF NOT EXISTS idx_tool_receipts_phase ON tool_receipts (phase, updated_at_ms);
CREATE INDEX IF NOT EXISTS idx_tool_receipts_session ON tool_receipts (session_id, updated_at_ms);
`);
}

/**
 * Each name in `toolReceiptSchemaV5Tables` needs an entry here, as the lookup below asserts that
 * there is one. The check covers these columns and not the full definition.
 */
const requiredColumns: Readonly<Record<string, readonly string[]>> = {
  tool_receipts: ['id', 'durable_task_id', 'item_id', 'session_id', 'attempt', 'phase'],
  tool_events: ['receipt_id', 'sequence', 'type', 'created_at_ms'],
};

/** The store of receipts calls this first, and refuses a database that step 5 has not reached. */
export function assertToolReceiptSchemaV5(database: SQLiteConnection): void {
  // A table for which no columns are found is reported by its bare name, `tool_events`. One that
  // lacks a single column gives `tool_receipts.durable_task_id`.
  const missing = toolReceiptSchemaV5Tables.flatMap((table) => {
    const present = tableColumns(database, table);
    if (!present.size) return [table];
    return requiredColumns[table]!.filter((column) => !present.has(column)).map((column) => `${table}.${column}`);
  });
  if (missing.length) {
    throw new Error(`Tool Receipt requires a completed Workspace Schema V5: ${missing.join(', ')}`);
  }
}
