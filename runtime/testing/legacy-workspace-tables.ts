/*
 * Creates, in one script, the tables of the old scheduler, tool receipts, verifications and asset
 * catalog. Some of them refer to `sessions`, `operation_runs` and `workflow_steps`, which are not
 * made here and have to come from the workspace schema before rows can be written with foreign
 * keys on. The statements have no IF NOT EXISTS, so a second call on the same database fails. The
 * definitions also steer the rows of the fixture: `insertEarlierRow` reads the columns back and
 * fills those that are NOT NULL without a default, so a changed constraint changes what is
 * inserted.
 */
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';

/** Tables that only releases before schema 5 had, and only when they needed them. */
export function installLegacyTables(database: SQLiteConnection): void {
  // With foreign keys on, deleting a spec takes its run, steps and resource leases along. Bindings
  // go with their session instead, and events with their receipt. References to `operation_runs`
  // and `workflow_steps` have no cascade, so a run or step that a binding or verification still
  // names cannot be deleted. `resource_key` is the primary key, which allows one lease for each
  // resource. `integrity_status` takes three words only; the filler for a missing TEXT value is
  // the column's name and would be refused, so a row has to give it. `tags_json` has a default and
  // therefore becomes '[]', not the filler '{}'.
  database.exec(`
CREATE TABLE workflow_scheduler_v2_specs (
  run_id TEXT PRIMARY KEY, summary TEXT NOT NULL, spec_json TEXT NOT NULL, created_at_ms INTEGER NOT NULL
);
CREATE TABLE workflow_scheduler_v2_runs (
  run_id TEXT PRIMARY KEY REFERENCES workflow_scheduler_v2_specs(run_id) ON DELETE CASCADE,
  revision INTEGER NOT NULL DEFAULT 0, status TEXT NOT NULL, progress REAL NOT NULL, cancel_requested INTEGER NOT NULL,
  fatal_item_id TEXT, created_at_ms INTEGER NOT NULL, updated_at_ms INTEGER NOT NULL
);
CREATE TABLE workflow_scheduler_v2_steps (
  run_id TEXT NOT NULL REFERENCES workflow_scheduler_v2_runs(run_id) ON DELETE CASCADE,
  item_id TEXT NOT NULL, status TEXT NOT NULL, attempt INTEGER NOT NULL, max_attempts INTEGER NOT NULL,
  progress REAL NOT NULL, next_attempt_at_ms INTEGER, output_json TEXT, error TEXT, detail TEXT, lease_token TEXT,
  lease_owner TEXT, lease_expires_at_ms INTEGER, resource_keys_json TEXT, created_at_ms INTEGER NOT NULL,
  updated_at_ms INTEGER NOT NULL, PRIMARY KEY (run_id, item_id)
);
CREATE TABLE workflow_scheduler_v2_resource_leases (
  resource_key TEXT PRIMARY KEY, run_id TEXT NOT NULL, item_id TEXT NOT NULL, lease_token TEXT NOT NULL,
  lease_owner TEXT NOT NULL, lease_expires_at_ms INTEGER NOT NULL,
  FOREIGN KEY (run_id, item_id) REFERENCES workflow_scheduler_v2_steps(run_id, item_id) ON DELETE CASCADE
);
CREATE TABLE workflow_scheduler_v2_bindings (
  scheduler_run_id TEXT NOT NULL, item_id TEXT NOT NULL, agent_run_id TEXT NOT NULL REFERENCES operation_runs(id),
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE, tool_call_id TEXT NOT NULL,
  capability TEXT NOT NULL, spec_version INTEGER NOT NULL, model_tool_name TEXT NOT NULL, step_kind TEXT NOT NULL,
  projected_step_id TEXT REFERENCES workflow_steps(id), created_at_ms INTEGER NOT NULL,
  PRIMARY KEY (scheduler_run_id, item_id)
);

CREATE TABLE tool_receipts (
  id TEXT PRIMARY KEY, invocation_id TEXT NOT NULL UNIQUE, scheduler_run_id TEXT NOT NULL, item_id TEXT NOT NULL,
  session_id TEXT NOT NULL, attempt INTEGER NOT NULL, capability TEXT NOT NULL, spec_version INTEGER NOT NULL,
  adapter_id TEXT NOT NULL, adapter_version TEXT NOT NULL, adapter_digest TEXT NOT NULL, input_hash TEXT NOT NULL,
  manifest_json TEXT NOT NULL, manifest_hash TEXT NOT NULL, policy_version TEXT NOT NULL, approval_id TEXT,
  effect_key TEXT NOT NULL, phase TEXT NOT NULL, revision INTEGER NOT NULL, fence_generation INTEGER NOT NULL,
  lease_owner TEXT NOT NULL, lease_token TEXT NOT NULL, lease_expires_at_ms INTEGER NOT NULL, result_json TEXT,
  error_json TEXT, created_at_ms INTEGER NOT NULL, updated_at_ms INTEGER NOT NULL, UNIQUE (scheduler_run_id, item_id)
);
CREATE INDEX idx_tool_receipts_phase ON tool_receipts (phase, updated_at_ms);
CREATE TABLE tool_events (
  receipt_id TEXT NOT NULL REFERENCES tool_receipts(id) ON DELETE CASCADE, sequence INTEGER NOT NULL,
  type TEXT NOT NULL, payload_json TEXT, created_at_ms INTEGER NOT NULL, PRIMARY KEY (receipt_id, sequence)
);

CREATE TABLE artifact_verifications (
  id TEXT PRIMARY KEY, session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  run_id TEXT NOT NULL REFERENCES operation_runs(id), workflow_step_id TEXT NOT NULL REFERENCES workflow_steps(id),
  item_id TEXT NOT NULL, item_kind TEXT NOT NULL, content_hash TEXT NOT NULL, policy_id TEXT NOT NULL,
  policy_version INTEGER NOT NULL, requirement_hash TEXT NOT NULL, requirement_json TEXT NOT NULL,
  requires_multimodal INTEGER NOT NULL, status TEXT NOT NULL, deterministic_json TEXT, multimodal_json TEXT,
  verifier_provider TEXT, verifier_model TEXT, usage_json TEXT, error_code TEXT, error_message TEXT,
  created_at TEXT NOT NULL, updated_at TEXT NOT NULL
);

CREATE TABLE provider_execution_journal_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
CREATE TABLE asset_fabric_schema_state (version INTEGER PRIMARY KEY, installed_at TEXT NOT NULL);

-- The first catalogs of assets: their entries did not go with a conversation, and nothing was marked as a favourite.
CREATE TABLE asset_fabric_tenants (id TEXT PRIMARY KEY, kind TEXT NOT NULL, created_at TEXT NOT NULL);
CREATE TABLE asset_fabric_scopes (
  id TEXT PRIMARY KEY, tenant_id TEXT NOT NULL, kind TEXT NOT NULL, name TEXT NOT NULL, created_at TEXT NOT NULL
);
CREATE TABLE asset_fabric_scope_grants (
  scope_id TEXT NOT NULL, session_id TEXT NOT NULL, role TEXT NOT NULL, created_at TEXT NOT NULL,
  PRIMARY KEY (scope_id, session_id)
);
CREATE INDEX idx_asset_fabric_grants_session ON asset_fabric_scope_grants (session_id);
CREATE TABLE asset_fabric_objects (
  id TEXT PRIMARY KEY, tenant_id TEXT NOT NULL, shape TEXT NOT NULL, created_at TEXT NOT NULL
);
CREATE TABLE asset_fabric_versions (
  id TEXT PRIMARY KEY, asset_id TEXT NOT NULL REFERENCES asset_fabric_objects(id), version_number INTEGER NOT NULL,
  name TEXT NOT NULL, media_kind TEXT NOT NULL, manifest_digest TEXT NOT NULL, content_digest TEXT,
  total_bytes INTEGER NOT NULL, item_count INTEGER NOT NULL,
  integrity_status TEXT NOT NULL CHECK (integrity_status IN ('verified', 'unverified_legacy', 'offline')),
  metadata_json TEXT, created_at TEXT NOT NULL
);
CREATE TABLE asset_fabric_catalog_entries (
  scope_id TEXT NOT NULL, asset_id TEXT NOT NULL, pinned_version_id TEXT NOT NULL, title TEXT NOT NULL,
  description TEXT, tags_json TEXT NOT NULL DEFAULT '[]', revision INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL, updated_at TEXT NOT NULL, PRIMARY KEY (scope_id, asset_id)
);
`);
}
