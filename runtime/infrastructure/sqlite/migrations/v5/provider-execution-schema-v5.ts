/*
 * Creates the journal table and its indexes where they are absent; what exists under these names
 * stays as it is, whatever its columns. The unique keys carry the rules: one record for each
 * attempt of a tool call, one for each idempotency key, and one for each number of a provider,
 * with records that have no number yet exempt.
 */
import type { SQLiteConnection } from '../../connection.js';

/**
 * The journal of calls to remote generation providers. Each may have cost money, so every phase is on record before it
 * begins, and the start after a crash knows what was submitted.
 */
export function installProviderExecutionSchemaV5(database: SQLiteConnection): void {
  // In the last index 'needs_attention' does not count as an end. A record in that phase still
  // blocks a second one with the same session, provider, capability and input hash, while one that
  // is 'failed' leaves room for it.
  database.exec(`
CREATE TABLE IF NOT EXISTS provider_executions (
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL,
  run_id TEXT NOT NULL,
  agent_tool_call_id TEXT NOT NULL,
  attempt INTEGER NOT NULL CHECK (attempt >= 1),
  provider TEXT NOT NULL,
  capability TEXT NOT NULL,
  input_json TEXT NOT NULL,
  input_hash TEXT NOT NULL,
  idempotency_key TEXT NOT NULL UNIQUE,
  phase TEXT NOT NULL CHECK (phase IN (
    'prepared', 'submitting', 'submission_unknown', 'submitted', 'polling', 'remote_succeeded', 'staging', 'staged',
    'finalizing', 'committed', 'failed', 'cancelled', 'needs_attention'
  )),
  external_execution_id TEXT,
  remote_status TEXT,
  result_json TEXT,
  error_code TEXT,
  error_message TEXT,
  lease_owner TEXT,
  lease_expires_at TEXT,
  submit_started_at TEXT,
  submitted_at TEXT,
  last_polled_at TEXT,
  target_node_id TEXT,
  fallback_json TEXT CHECK (fallback_json IS NULL OR json_valid(fallback_json)),
  error_fingerprint TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  UNIQUE (agent_tool_call_id, attempt)
);

CREATE INDEX IF NOT EXISTS idx_provider_executions_phase ON provider_executions (phase, updated_at);
CREATE INDEX IF NOT EXISTS idx_provider_executions_agent_tool_call
  ON provider_executions (agent_tool_call_id, attempt);
CREATE UNIQUE INDEX IF NOT EXISTS idx_provider_executions_external
  ON provider_executions (provider, external_execution_id) WHERE external_execution_id IS NOT NULL;
-- Schema 8 drops this one again: the same input may run twice at a time.
CREATE UNIQUE INDEX IF NOT EXISTS idx_provider_executions_active_input
  ON provider_executions (session_id, provider, capability, input_hash)
  WHERE phase NOT IN ('committed', 'failed', 'cancelled');
`);
}
