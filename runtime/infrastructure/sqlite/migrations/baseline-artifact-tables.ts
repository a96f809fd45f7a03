/** Generated files and saved canvas fragments, then the indexes that need no place beside their table. */
export const baselineArtifactTables = `
CREATE TABLE IF NOT EXISTS artifact_versions (
  item_id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  family_id TEXT NOT NULL,
  version_number INTEGER NOT NULL,
  vevavi_node_id TEXT NOT NULL,
  workflow_step_id TEXT,
  agent_run_id TEXT,
  provider TEXT NOT NULL,
  parameters_json TEXT,
  cost_json TEXT,
  external_execution_id TEXT,
  content_hash TEXT,
  verification_id TEXT,
  source_node_ids_json TEXT,
  item_json TEXT,
  created_at TEXT NOT NULL,
  UNIQUE (session_id, family_id, version_number)
);

CREATE TABLE IF NOT EXISTS artifact_object_manifests (
  execution_id TEXT PRIMARY KEY,
  execution_key TEXT NOT NULL UNIQUE,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE RESTRICT,
  workflow_step_id TEXT NOT NULL REFERENCES workflow_steps(id) ON DELETE RESTRICT,
  owner_kind TEXT NOT NULL CHECK (owner_kind IN ('tool_receipt', 'provider_execution', 'workflow_step')),
  owner_id TEXT NOT NULL,
  manifest_json TEXT NOT NULL,
  manifest_hash TEXT NOT NULL CHECK (length(manifest_hash) = 64),
  status TEXT NOT NULL CHECK (
    status IN ('preparing', 'published', 'committed', 'quarantine_pending', 'quarantined')
  ),
  consumer_kind TEXT CHECK (consumer_kind IS NULL OR consumer_kind IN ('tool_asset_effect', 'artifact_delivery')),
  consumer_id TEXT,
  created_at_ms INTEGER NOT NULL,
  updated_at_ms INTEGER NOT NULL,
  published_at_ms INTEGER,
  committed_at_ms INTEGER,
  quarantined_at_ms INTEGER,
  quarantine_reason TEXT,
  CHECK ((consumer_kind IS NULL) = (consumer_id IS NULL))
);

CREATE TABLE IF NOT EXISTS artifact_lineage (
  child_item_id TEXT NOT NULL REFERENCES artifact_versions(item_id) ON DELETE CASCADE,
  parent_item_id TEXT NOT NULL REFERENCES artifact_versions(item_id) ON DELETE CASCADE,
  relation TEXT NOT NULL,
  PRIMARY KEY (child_item_id, parent_item_id, relation)
);

CREATE TABLE IF NOT EXISTS vevavi_fragments (
  id TEXT PRIMARY KEY,
  vevavi_id TEXT NOT NULL REFERENCES canvases(id) ON DELETE CASCADE,
  title TEXT NOT NULL,
  fragment_json TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);

CREATE INDEX IF NOT EXISTS idx_nodes_vevavi ON vevavi_nodes (vevavi_id);
CREATE INDEX IF NOT EXISTS idx_node_revisions_node ON node_revisions (node_id, revision_number);
CREATE INDEX IF NOT EXISTS idx_canvases_project ON canvases (project_id, updated_at);
CREATE INDEX IF NOT EXISTS idx_messages_session ON messages (session_id, created_at);
CREATE INDEX IF NOT EXISTS idx_agent_inputs_run_status ON agent_inputs (run_id, status, created_at);
CREATE INDEX IF NOT EXISTS idx_runs_session ON operation_runs (session_id, created_at);
CREATE INDEX IF NOT EXISTS idx_shell_runs_session ON shell_runs (session_id, started_at);
CREATE INDEX IF NOT EXISTS idx_project_artifact_deliveries_project
  ON project_artifact_deliveries (project_id, updated_at);
CREATE INDEX IF NOT EXISTS idx_vevavi_revisions_vevavi ON vevavi_revisions (vevavi_id, created_at);
CREATE UNIQUE INDEX IF NOT EXISTS idx_tool_vevavi_effect_revision
  ON tool_vevavi_effects (vevavi_revision_id) WHERE vevavi_revision_id IS NOT NULL;
CREATE INDEX IF NOT EXISTS idx_workflow_steps_run ON workflow_steps (run_id, created_at);
CREATE INDEX IF NOT EXISTS idx_workflow_steps_status ON workflow_steps (status, updated_at);
CREATE INDEX IF NOT EXISTS idx_artifact_versions_session ON artifact_versions (session_id, created_at);
CREATE INDEX IF NOT EXISTS idx_artifact_versions_family
  ON artifact_versions (session_id, family_id, version_number);
CREATE INDEX IF NOT EXISTS idx_artifact_lineage_parent ON artifact_lineage (parent_item_id);
CREATE INDEX IF NOT EXISTS idx_artifact_object_manifests_status ON artifact_object_manifests (status, updated_at_ms);
CREATE INDEX IF NOT EXISTS idx_artifact_object_manifests_step
  ON artifact_object_manifests (workflow_step_id, status);
`;
