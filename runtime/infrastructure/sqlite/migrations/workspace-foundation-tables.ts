/** The domain event outbox, agent turns, attention items, extensions and the provider execution journal. */
export const workspaceFoundationTables = `
CREATE TABLE IF NOT EXISTS domain_event_outbox (
  sequence INTEGER PRIMARY KEY AUTOINCREMENT,
  event_id TEXT NOT NULL UNIQUE,
  aggregate_type TEXT NOT NULL,
  aggregate_id TEXT NOT NULL,
  aggregate_revision INTEGER NOT NULL CHECK (aggregate_revision >= 0),
  event_type TEXT NOT NULL,
  schema_version INTEGER NOT NULL CHECK (schema_version > 0),
  payload_json TEXT NOT NULL CHECK (json_valid(payload_json)),
  correlation_id TEXT NOT NULL,
  causation_id TEXT,
  occurred_at TEXT NOT NULL,
  available_at TEXT NOT NULL,
  published_at TEXT,
  attempts INTEGER NOT NULL DEFAULT 0 CHECK (attempts >= 0),
  last_error TEXT,
  UNIQUE (aggregate_type, aggregate_id, aggregate_revision, event_type)
);

CREATE INDEX IF NOT EXISTS idx_domain_event_outbox_pending
  ON domain_event_outbox (available_at, sequence) WHERE published_at IS NULL;
CREATE INDEX IF NOT EXISTS idx_domain_event_outbox_aggregate
  ON domain_event_outbox (aggregate_type, aggregate_id, aggregate_revision, sequence);

CREATE TABLE IF NOT EXISTS event_consumer_checkpoints (
  consumer_id TEXT PRIMARY KEY,
  last_sequence INTEGER NOT NULL DEFAULT 0 CHECK (last_sequence >= 0),
  updated_at TEXT NOT NULL
);

CREATE TRIGGER IF NOT EXISTS trg_event_consumer_checkpoint_monotonic
BEFORE UPDATE OF last_sequence ON event_consumer_checkpoints
WHEN NEW.last_sequence < OLD.last_sequence
BEGIN
  SELECT RAISE(ABORT, 'event consumer checkpoint cannot move backwards');
END;

CREATE TABLE IF NOT EXISTS agent_turns (
  id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL REFERENCES operation_runs(id) ON DELETE CASCADE,
  ordinal INTEGER NOT NULL CHECK (ordinal > 0),
  status TEXT NOT NULL CHECK (status IN ('running', 'completed', 'failed', 'cancelled', 'needs_attention')),
  provider TEXT NOT NULL,
  model_id TEXT NOT NULL,
  request_hash TEXT CHECK (request_hash IS NULL OR length(request_hash) = 64),
  response_hash TEXT CHECK (response_hash IS NULL OR length(response_hash) = 64),
  usage_json TEXT CHECK (usage_json IS NULL OR json_valid(usage_json)),
  error_json TEXT CHECK (error_json IS NULL OR json_valid(error_json)),
  started_at TEXT NOT NULL,
  completed_at TEXT,
  UNIQUE (run_id, ordinal)
);

CREATE INDEX IF NOT EXISTS idx_agent_turns_run_status ON agent_turns (run_id, status, ordinal);

CREATE TABLE IF NOT EXISTS attention_items (
  id TEXT PRIMARY KEY,
  session_id TEXT REFERENCES sessions(id) ON DELETE CASCADE,
  run_id TEXT REFERENCES operation_runs(id) ON DELETE CASCADE,
  task_id TEXT,
  kind TEXT NOT NULL,
  reason_code TEXT NOT NULL,
  detail_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(detail_json)),
  status TEXT NOT NULL DEFAULT 'open' CHECK (status IN ('open', 'resolved', 'dismissed')),
  resolution_json TEXT CHECK (resolution_json IS NULL OR json_valid(resolution_json)),
  created_at TEXT NOT NULL,
  resolved_at TEXT,
  CHECK (session_id IS NOT NULL OR run_id IS NOT NULL OR task_id IS NOT NULL),
  CHECK ((status = 'open') = (resolved_at IS NULL))
);

CREATE INDEX IF NOT EXISTS idx_attention_items_active_owner
  ON attention_items (status, session_id, run_id, task_id, kind, created_at);

CREATE TABLE IF NOT EXISTS extension_installations (
  id TEXT PRIMARY KEY,
  extension_id TEXT NOT NULL,
  version TEXT NOT NULL,
  package_digest TEXT NOT NULL CHECK (length(package_digest) = 64),
  source_kind TEXT NOT NULL CHECK (source_kind IN ('bundled', 'registry', 'local', 'git')),
  source_ref TEXT NOT NULL,
  trust_state TEXT NOT NULL CHECK (trust_state IN ('untrusted', 'trusted', 'blocked')),
  lifecycle_state TEXT NOT NULL CHECK (
    lifecycle_state IN ('installed', 'active', 'disabled', 'failed', 'uninstalled')
  ),
  api_version INTEGER NOT NULL CHECK (api_version > 0),
  manifest_json TEXT NOT NULL CHECK (json_valid(manifest_json)),
  manifest_hash TEXT NOT NULL CHECK (length(manifest_hash) = 64),
  installed_at TEXT NOT NULL,
  activated_at TEXT,
  failure_json TEXT CHECK (failure_json IS NULL OR json_valid(failure_json)),
  UNIQUE (extension_id, version, package_digest)
);

CREATE INDEX IF NOT EXISTS idx_extension_installations_lifecycle
  ON extension_installations (extension_id, lifecycle_state, installed_at);

CREATE TABLE IF NOT EXISTS extension_contributions (
  installation_id TEXT NOT NULL REFERENCES extension_installations(id) ON DELETE CASCADE,
  contribution_type TEXT NOT NULL,
  contribution_id TEXT NOT NULL,
  schema_version INTEGER NOT NULL CHECK (schema_version > 0),
  declaration_json TEXT NOT NULL CHECK (json_valid(declaration_json)),
  declaration_hash TEXT NOT NULL CHECK (length(declaration_hash) = 64),
  PRIMARY KEY (installation_id, contribution_type, contribution_id)
);

CREATE INDEX IF NOT EXISTS idx_extension_contributions_type
  ON extension_contributions (contribution_type, contribution_id);

CREATE TABLE IF NOT EXISTS provider_executions (
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL,
  run_id TEXT NOT NULL,
  workflow_step_id TEXT NOT NULL,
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
  UNIQUE (workflow_step_id, attempt)
);

CREATE INDEX IF NOT EXISTS idx_provider_executions_phase ON provider_executions (phase, updated_at);
CREATE INDEX IF NOT EXISTS idx_provider_executions_step ON provider_executions (workflow_step_id, attempt);
CREATE UNIQUE INDEX IF NOT EXISTS idx_provider_executions_external
  ON provider_executions (provider, external_execution_id) WHERE external_execution_id IS NOT NULL;
CREATE UNIQUE INDEX IF NOT EXISTS idx_provider_executions_active_input
  ON provider_executions (session_id, provider, capability, input_hash)
  WHERE phase NOT IN ('committed', 'failed', 'cancelled');
`;
