/** What agents do: runs, their tool calls, approvals and shell commands, in the vocabulary before schema 5. */
export const baselineAgentTables = `
CREATE TABLE IF NOT EXISTS operation_runs (
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  runtime_kind TEXT NOT NULL DEFAULT 'workflow' CHECK (runtime_kind IN ('workflow', 'pi')),
  node_id TEXT,
  title TEXT NOT NULL,
  status TEXT NOT NULL,
  progress INTEGER NOT NULL,
  tool_name TEXT,
  detail TEXT,
  approval_json TEXT,
  context_json TEXT,
  context_revision INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS agent_activity_events (
  sequence INTEGER PRIMARY KEY AUTOINCREMENT,
  event_id TEXT NOT NULL UNIQUE,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  run_id TEXT NOT NULL REFERENCES operation_runs(id) ON DELETE CASCADE,
  run_sequence INTEGER NOT NULL CHECK (run_sequence > 0),
  activity_id TEXT NOT NULL,
  activity_json TEXT NOT NULL CHECK (json_valid(activity_json)),
  created_at TEXT NOT NULL,
  UNIQUE (run_id, run_sequence)
);

CREATE INDEX IF NOT EXISTS idx_agent_activity_events_session_sequence
  ON agent_activity_events (session_id, sequence);
CREATE INDEX IF NOT EXISTS idx_agent_activity_events_run_activity
  ON agent_activity_events (run_id, activity_id, run_sequence);

CREATE TABLE IF NOT EXISTS pi_ambrel_execution_observations (
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  vevavi_id TEXT NOT NULL REFERENCES canvases(id) ON DELETE CASCADE,
  run_id TEXT NOT NULL REFERENCES operation_runs(id) ON DELETE CASCADE,
  tool_call_id TEXT NOT NULL,
  target_node_id TEXT REFERENCES vevavi_nodes(id) ON DELETE SET NULL,
  provider TEXT NOT NULL,
  external_execution_id TEXT NOT NULL,
  phase TEXT NOT NULL CHECK (phase IN (
    'submitted', 'polling', 'remote_succeeded', 'staging', 'delivery_failed', 'delivered', 'terminal_failed',
    'needs_attention'
  )),
  remote_status TEXT,
  command TEXT,
  error_fingerprint TEXT,
  terminal_error TEXT,
  fallback_json TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  UNIQUE (run_id, tool_call_id)
);

CREATE INDEX IF NOT EXISTS idx_pi_ambrel_observations_vevavi_target
  ON pi_ambrel_execution_observations (vevavi_id, target_node_id, phase, updated_at);
CREATE INDEX IF NOT EXISTS idx_pi_ambrel_observations_external
  ON pi_ambrel_execution_observations (provider, external_execution_id, updated_at);

CREATE TABLE IF NOT EXISTS agent_inputs (
  id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL REFERENCES operation_runs(id) ON DELETE CASCADE,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  content TEXT NOT NULL,
  status TEXT NOT NULL CHECK (status IN ('queued', 'injected')),
  created_at TEXT NOT NULL,
  injected_at TEXT
);

CREATE TABLE IF NOT EXISTS shell_runs (
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  project_id TEXT NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  command TEXT NOT NULL,
  cwd_id TEXT NOT NULL,
  cwd_label TEXT NOT NULL,
  access TEXT NOT NULL CHECK (access IN ('read', 'write')),
  status TEXT NOT NULL CHECK (status IN ('running', 'completed', 'failed', 'cancelled', 'timed_out')),
  exit_code INTEGER,
  output TEXT NOT NULL,
  started_at TEXT NOT NULL,
  finished_at TEXT
);

CREATE TABLE IF NOT EXISTS vevavi_revisions (
  id TEXT PRIMARY KEY,
  vevavi_id TEXT NOT NULL REFERENCES canvases(id) ON DELETE CASCADE,
  direction TEXT NOT NULL DEFAULT 'undo',
  reason TEXT NOT NULL,
  snapshot_json TEXT NOT NULL,
  node_count INTEGER NOT NULL DEFAULT 0,
  edge_count INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS tool_vevavi_effects (
  effect_id TEXT PRIMARY KEY,
  receipt_id TEXT NOT NULL,
  effect_ordinal INTEGER NOT NULL,
  effect_key TEXT NOT NULL,
  session_id TEXT NOT NULL,
  capability TEXT NOT NULL,
  spec_version INTEGER NOT NULL,
  adapter_digest TEXT NOT NULL,
  input_hash TEXT NOT NULL,
  manifest_hash TEXT NOT NULL,
  algorithm_version TEXT NOT NULL,
  request_json TEXT NOT NULL,
  source_snapshot_hash TEXT NOT NULL,
  vevavi_revision_id TEXT,
  result_json TEXT NOT NULL,
  result_hash TEXT NOT NULL,
  committed_at_ms INTEGER NOT NULL,
  UNIQUE (receipt_id, effect_ordinal)
);

CREATE TABLE IF NOT EXISTS tool_asset_effects (
  effect_id TEXT PRIMARY KEY,
  receipt_id TEXT NOT NULL,
  effect_ordinal INTEGER NOT NULL,
  effect_key TEXT NOT NULL,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  capability TEXT NOT NULL,
  spec_version INTEGER NOT NULL,
  adapter_digest TEXT NOT NULL,
  input_hash TEXT NOT NULL,
  manifest_hash TEXT NOT NULL,
  request_json TEXT NOT NULL,
  approval_id TEXT,
  verification_gate_id TEXT NOT NULL,
  vevavi_revision_id TEXT,
  vevavi_node_id TEXT,
  result_json TEXT NOT NULL,
  result_hash TEXT NOT NULL,
  committed_at_ms INTEGER NOT NULL,
  UNIQUE (receipt_id, effect_ordinal)
);

CREATE TABLE IF NOT EXISTS agent_approval_decisions (
  approval_id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL REFERENCES operation_runs(id) ON DELETE CASCADE,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  tool_call_id TEXT NOT NULL,
  model_tool_name TEXT NOT NULL,
  capability TEXT NOT NULL,
  execution_owner TEXT NOT NULL CHECK (execution_owner IN ('tool_loop', 'scheduler_v2')),
  input_hash TEXT NOT NULL CHECK (length(input_hash) = 64),
  grant_json TEXT,
  grant_hash TEXT,
  approved INTEGER NOT NULL CHECK (approved IN (0, 1)),
  approval_scope TEXT NOT NULL DEFAULT 'once' CHECK (approval_scope IN ('once', 'session')),
  decided_at TEXT NOT NULL,
  UNIQUE (run_id, tool_call_id)
);

CREATE TABLE IF NOT EXISTS agent_approval_session_grants (
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  capability TEXT NOT NULL,
  grant_key TEXT NOT NULL,
  grant_label TEXT NOT NULL,
  source_approval_id TEXT NOT NULL REFERENCES agent_approval_decisions(approval_id) ON DELETE CASCADE,
  created_at TEXT NOT NULL,
  PRIMARY KEY (session_id, capability, grant_key)
);

CREATE TABLE IF NOT EXISTS workflow_steps (
  id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL REFERENCES operation_runs(id) ON DELETE CASCADE,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  tool_call_id TEXT NOT NULL,
  tool_name TEXT NOT NULL,
  kind TEXT NOT NULL,
  execution_owner TEXT NOT NULL DEFAULT 'tool_loop',
  scheduler_run_id TEXT,
  scheduler_item_id TEXT,
  status TEXT NOT NULL,
  progress INTEGER NOT NULL DEFAULT 0,
  detail TEXT,
  attempt INTEGER NOT NULL,
  max_attempts INTEGER NOT NULL,
  input_json TEXT,
  output_json TEXT,
  error TEXT,
  vevavi_node_id TEXT,
  external_execution_id TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  CHECK (
    (execution_owner = 'tool_loop' AND scheduler_run_id IS NULL AND scheduler_item_id IS NULL)
    OR (execution_owner = 'scheduler_v2' AND scheduler_run_id IS NOT NULL AND scheduler_item_id IS NOT NULL)
  ),
  UNIQUE (run_id, tool_call_id)
);

CREATE TABLE IF NOT EXISTS workflow_step_edges (
  id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL REFERENCES operation_runs(id) ON DELETE CASCADE,
  source_step_id TEXT NOT NULL REFERENCES workflow_steps(id) ON DELETE CASCADE,
  target_step_id TEXT NOT NULL REFERENCES workflow_steps(id) ON DELETE CASCADE,
  relation TEXT NOT NULL,
  UNIQUE (run_id, source_step_id, target_step_id)
);

CREATE TABLE IF NOT EXISTS agent_tool_batches (
  id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL REFERENCES operation_runs(id) ON DELETE CASCADE,
  turn_ordinal INTEGER NOT NULL,
  batch_hash TEXT NOT NULL,
  status TEXT NOT NULL,
  revision INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  CHECK (status IN ('running', 'completed', 'failed', 'cancelled', 'needs_attention')),
  UNIQUE (run_id, turn_ordinal),
  UNIQUE (run_id, batch_hash)
);

CREATE TABLE IF NOT EXISTS agent_tool_batch_items (
  batch_id TEXT NOT NULL REFERENCES agent_tool_batches(id) ON DELETE CASCADE,
  run_id TEXT NOT NULL REFERENCES operation_runs(id) ON DELETE CASCADE,
  ordinal INTEGER NOT NULL,
  tool_call_id TEXT NOT NULL,
  tool_name TEXT NOT NULL,
  raw_input_json TEXT NOT NULL,
  raw_input_hash TEXT NOT NULL,
  normalized_input_json TEXT NOT NULL,
  normalized_input_hash TEXT NOT NULL,
  status TEXT NOT NULL,
  outcome_json TEXT,
  outcome_hash TEXT,
  error TEXT,
  claim_token TEXT,
  lease_expires_at_ms INTEGER,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  CHECK (status IN ('pending', 'running', 'succeeded', 'failed', 'cancelled', 'needs_attention')),
  PRIMARY KEY (batch_id, ordinal),
  UNIQUE (run_id, tool_call_id)
);

CREATE UNIQUE INDEX IF NOT EXISTS idx_agent_tool_batches_one_active_run
  ON agent_tool_batches (run_id) WHERE status = 'running';
CREATE INDEX IF NOT EXISTS idx_agent_tool_batch_items_run_status
  ON agent_tool_batch_items (run_id, status, ordinal);
`;
