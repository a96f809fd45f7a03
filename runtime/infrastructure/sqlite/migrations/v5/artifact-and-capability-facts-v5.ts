/*
 * Rebuilds the tables that record artifacts, shell runs and tool effects, along with the verdicts
 * on artifacts. The first five go through `rebuildTable`, which pairs a table name from `facts`
 * with its new definition and, where names or values changed, with an entry of `renamedColumns`.
 * The verdicts take another path because their schema is installed by a function of its own and
 * rows that do not fit need a handler. `createCoreTargets` has to run before this, since manifests
 * and verdicts refer to `agent_tool_calls`, and verdicts to `agent_runs` as well.
 */
import type { SQLiteConnection } from '../../connection.js';
import { type ColumnValues, rebuildTables } from '../../migration-engine/rebuild-tables.js';
import { installArtifactVerificationSchemaV5 } from './artifact-verification-schema-v5.js';
import { rebuildTable } from './core-targets-v5.js';
import { quarantineLeftOver } from './workspace-migration-quarantine-v5.js';

/**
 * What tool calls produced and what capabilities did. The tables now name `agent_tool_calls` and no longer refer to
 * `sessions`, so that these facts outlive the conversation.
 */
export function rebuildArtifactAndCapabilityFacts(database: SQLiteConnection, timestamp: string): void {
  // String keys come out in the order in which `facts` lists them, so moving an entry there
  // changes the order of the rebuild.
  for (const [table, definition] of Object.entries(facts)) {
    // Tables without an entry in `renamedColumns` yield undefined here, and the default of
    // `rebuildTable` turns that into an empty set of column values.
    rebuildTable(database, table, definition, renamedColumns[table]);
  }
  // Earlier releases had their own names for some columns of the verdicts, in the same order.
  rebuildTables(database, { artifact_verifications: {} }, () => installArtifactVerificationSchemaV5(database), {
    pairsRenamedColumns: true,
    onLeftOver: quarantineLeftOver(database, timestamp),
  });
}

/**
 * Keys are columns of the new table, values are SQL read against the earlier row. The step ids can
 * serve as tool call ids because `createCoreTargets` copies `workflow_steps.id` unchanged into
 * `agent_tool_calls.id`. The new CHECK on `owner_kind` no longer accepts 'workflow_step', so the
 * CASE has to translate it: 'workflow_step' becomes 'agent_tool_call', while 'tool_receipt' falls
 * through ELSE and stays as it is.
 */
const renamedColumns: Readonly<Record<string, ColumnValues>> = {
  artifact_versions: { agent_tool_call_id: 'workflow_step_id' },
  artifact_object_manifests: {
    agent_tool_call_id: 'workflow_step_id',
    owner_kind: "CASE owner_kind WHEN 'workflow_step' THEN 'agent_tool_call' ELSE owner_kind END",
  },
};

/** The lineage comes after the versions that it refers to. */
const facts = {
  artifact_versions: `
  item_id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL,
  family_id TEXT NOT NULL,
  version_number INTEGER NOT NULL,
  vevavi_node_id TEXT NOT NULL,
  agent_tool_call_id TEXT,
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
  UNIQUE (session_id, family_id, version_number)`,
  artifact_lineage: `
  child_item_id TEXT NOT NULL REFERENCES artifact_versions(item_id) ON DELETE CASCADE,
  parent_item_id TEXT NOT NULL REFERENCES artifact_versions(item_id) ON DELETE CASCADE,
  relation TEXT NOT NULL,
  PRIMARY KEY (child_item_id, parent_item_id, relation)`,
  artifact_object_manifests: `
  execution_id TEXT PRIMARY KEY,
  execution_key TEXT NOT NULL UNIQUE,
  session_id TEXT NOT NULL,
  agent_tool_call_id TEXT NOT NULL REFERENCES agent_tool_calls(id) ON DELETE RESTRICT,
  owner_kind TEXT NOT NULL CHECK (owner_kind IN ('tool_receipt', 'provider_execution', 'agent_tool_call')),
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
  CHECK ((consumer_kind IS NULL) = (consumer_id IS NULL))`,
  shell_runs: `
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL,
  project_id TEXT NOT NULL,
  command TEXT NOT NULL,
  cwd_id TEXT NOT NULL,
  cwd_label TEXT NOT NULL,
  access TEXT NOT NULL CHECK (access IN ('read', 'write')),
  status TEXT NOT NULL CHECK (status IN ('running', 'completed', 'failed', 'cancelled', 'timed_out')),
  exit_code INTEGER,
  output TEXT NOT NULL,
  started_at TEXT NOT NULL,
  finished_at TEXT,
  receipt_id TEXT,
  output_truncated INTEGER NOT NULL DEFAULT 0 CHECK (output_truncated IN (0, 1)),
  output_bytes INTEGER NOT NULL DEFAULT 0 CHECK (output_bytes >= 0)`,
  tool_asset_effects: `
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
  request_json TEXT NOT NULL,
  approval_id TEXT,
  verification_gate_id TEXT NOT NULL,
  vevavi_revision_id TEXT,
  vevavi_node_id TEXT,
  result_json TEXT NOT NULL,
  result_hash TEXT NOT NULL,
  committed_at_ms INTEGER NOT NULL,
  UNIQUE (receipt_id, effect_ordinal)`,
};
