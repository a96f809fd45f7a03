/*
 * Creates the indexes and ownership triggers of the workspace database, with one of two index sets
 * chosen by whether agent_runs exists. The SQL is put together once when the module loads, and the
 * exported function runs it in a fixed order. Because each statement has IF NOT EXISTS, a repeated
 * run changes nothing; for the same reason a new definition under an old name does not reach a
 * database that already has that name. The indexed tables must exist beforehand.
 */
import type { SQLiteConnection } from '../connection.js';
import { tableExists } from '../migration-engine/table-facts.js';

/**
 * Condition of a partial index, shared by both index sets. A run leaves the index as soon as its
 * status is none of these three, and SQLite uses the index only for queries whose own condition
 * implies this one.
 */
const activeRun = "node_id IS NOT NULL AND status IN ('queued', 'running', 'waiting_approval')";

/**
 * The order of the columns matters, since an index serves queries that fix its leading ones:
 * (vevavi_id, scope, updated_at) yields the sessions of one scope in order of time. The unique
 * index on edges allows one edge from a to b within a vevavi_id, and another from b to a. Creating
 * it fails if duplicates are already stored.
 */
const commonIndexes = `
CREATE INDEX IF NOT EXISTS idx_nodes_vevavi ON vevavi_nodes (vevavi_id);
CREATE INDEX IF NOT EXISTS idx_nodes_vevavi_group ON vevavi_nodes (vevavi_id, group_id);
CREATE INDEX IF NOT EXISTS idx_nodes_vevavi_trash_kind ON vevavi_nodes (vevavi_id, trashed_at, kind);
CREATE INDEX IF NOT EXISTS idx_edges_vevavi ON vevavi_edges (vevavi_id);
CREATE UNIQUE INDEX IF NOT EXISTS idx_edges_vevavi_source_target ON vevavi_edges (vevavi_id, source, target);
CREATE INDEX IF NOT EXISTS idx_vevavi_revisions_vevavi ON vevavi_revisions (vevavi_id, created_at);
CREATE INDEX IF NOT EXISTS idx_vevavi_revisions_vevavi_direction
  ON vevavi_revisions (vevavi_id, direction, created_at);
CREATE INDEX IF NOT EXISTS idx_vevavi_fragments_vevavi ON vevavi_fragments (vevavi_id, updated_at);
CREATE INDEX IF NOT EXISTS idx_sessions_project ON sessions (project_id, updated_at);
CREATE INDEX IF NOT EXISTS idx_sessions_vevavi ON sessions (vevavi_id, updated_at);
CREATE INDEX IF NOT EXISTS idx_sessions_bound_node ON sessions (bound_node_id, updated_at);
CREATE INDEX IF NOT EXISTS idx_sessions_scope ON sessions (vevavi_id, scope, updated_at);
CREATE INDEX IF NOT EXISTS idx_sessions_forked_from ON sessions (forked_from_session_id, updated_at);
CREATE INDEX IF NOT EXISTS idx_sessions_opened_from ON sessions (opened_from_session_id, updated_at);
CREATE INDEX IF NOT EXISTS idx_sessions_vevavi_scope_node_updated
  ON sessions (vevavi_id, scope, bound_node_id, updated_at DESC);
CREATE INDEX IF NOT EXISTS idx_messages_session_kind_created_role ON messages (session_id, kind, created_at, role);
CREATE INDEX IF NOT EXISTS idx_shell_runs_session_status ON shell_runs (session_id, status);
CREATE INDEX IF NOT EXISTS idx_artifact_versions_session_external_created
  ON artifact_versions (session_id, external_execution_id, created_at);
`;

/**
 * The durable task identity is unique only where both parts are set: the pair (t1, i1) can occur
 * once, but (t1, null) any number of times.
 */
const agentIndexes = `
CREATE INDEX IF NOT EXISTS idx_agent_runs_node_active ON agent_runs (node_id, status) WHERE ${activeRun};
CREATE INDEX IF NOT EXISTS idx_agent_runs_session_kernel_status_node
  ON agent_runs (session_id, kernel, status, node_id);
CREATE INDEX IF NOT EXISTS idx_agent_tool_calls_owner_run ON agent_tool_calls (run_id, execution_owner, created_at);
CREATE UNIQUE INDEX IF NOT EXISTS idx_agent_tool_calls_durable_task_identity
  ON agent_tool_calls (durable_task_id, durable_task_item_id)
  WHERE durable_task_id IS NOT NULL AND durable_task_item_id IS NOT NULL;
`;

/** What names rows of other tables. Without an index, each row that goes would cost a look at all of these. */
const assetReferences = {
  asset_fabric_version_entries: ['member_version_id'],
  asset_fabric_catalog_entries: ['asset_id', 'pinned_version_id'],
  asset_fabric_session_refs: ['version_id', 'source_scope_id'],
  asset_fabric_folder_members: ['asset_id'],
  asset_fabric_ingests: ['asset_id', 'version_id'],
  asset_fabric_collect_effects: ['session_id'],
  asset_fabric_member_access: ['container_version_id', 'member_version_id'],
};

/** Each file that comes in is looked for by its content. */
const assetIndexes = Object.entries({ ...assetReferences, asset_fabric_versions: ['content_digest'] })
  .flatMap(([table, columns]) =>
    columns.map((column) => `CREATE INDEX IF NOT EXISTS idx_${table}_${column} ON ${table} (${column});`),
  )
  .join('\n');

/**
 * For databases that do not have agent_runs yet. Here project_folders takes at most one row for a
 * project, and a workflow step's scheduler pair is unique only where both ids are set.
 */
const agentIndexesBeforeV5 = `
CREATE INDEX IF NOT EXISTS idx_runs_node_active ON operation_runs (node_id, status) WHERE ${activeRun};
CREATE INDEX IF NOT EXISTS idx_runs_session_runtime_status_node
  ON operation_runs (session_id, runtime_kind, status, node_id);
CREATE INDEX IF NOT EXISTS idx_project_folders_path ON project_folders (path);
CREATE UNIQUE INDEX IF NOT EXISTS idx_project_folders_single_project ON project_folders (project_id);
CREATE INDEX IF NOT EXISTS idx_workflow_step_edges_target ON workflow_step_edges (target_step_id);
CREATE INDEX IF NOT EXISTS idx_workflow_steps_owner_run ON workflow_steps (run_id, execution_owner, created_at);
CREATE UNIQUE INDEX IF NOT EXISTS idx_workflow_steps_scheduler_identity
  ON workflow_steps (scheduler_run_id, scheduler_item_id)
  WHERE scheduler_run_id IS NOT NULL AND scheduler_item_id IS NOT NULL;
`;

// A session belongs to its canvas: the project must be the canvas's own, and node and source sessions must lie on it.
const refuseForeignOwner = `
  SELECT RAISE(ABORT, 'Session owner identity is inconsistent')
  WHERE NOT EXISTS (SELECT 1 FROM canvases WHERE id = NEW.vevavi_id AND project_id = NEW.project_id)
    OR (NEW.bound_node_id IS NOT NULL
      AND NOT EXISTS (SELECT 1 FROM vevavi_nodes WHERE id = NEW.bound_node_id AND vevavi_id = NEW.vevavi_id))
    OR (NEW.forked_from_session_id IS NOT NULL
      AND NOT EXISTS (SELECT 1 FROM sessions WHERE id = NEW.forked_from_session_id AND vevavi_id = NEW.vevavi_id))
    OR (NEW.opened_from_session_id IS NOT NULL
      AND NOT EXISTS (SELECT 1 FROM sessions WHERE id = NEW.opened_from_session_id AND vevavi_id = NEW.vevavi_id));
`;

/**
 * Each trigger fires before the write, and ABORT undoes the whole statement but leaves the
 * transaction open. Approval decisions refuse an update of any column, while inserts and deletes
 * pass. The session update trigger fires only when a statement sets one of the five listed
 * columns, so a change of updated_at alone skips the lookups. A session of project p1 on a canvas
 * of p2 is refused, as is one with a null project or canvas; a null node or source session is
 * accepted.
 */
const triggers = `
CREATE TRIGGER IF NOT EXISTS trg_agent_approval_decision_immutable BEFORE UPDATE ON agent_approval_decisions
BEGIN
  SELECT RAISE(ABORT, 'Approval decision is immutable');
END;

CREATE TRIGGER IF NOT EXISTS trg_sessions_owner_insert BEFORE INSERT ON sessions
BEGIN ${refuseForeignOwner} END;

CREATE TRIGGER IF NOT EXISTS trg_sessions_owner_update
BEFORE UPDATE OF project_id, vevavi_id, bound_node_id, forked_from_session_id, opened_from_session_id ON sessions
BEGIN ${refuseForeignOwner} END;
`;

/**
 * Brings back the indexes and triggers that went with a rebuilt table; runs on every start. Where step 5 has made an
 * index or trigger of the same name, its definition stays.
 */
export function installWorkspaceIdentityConstraints(database: SQLiteConnection): void {
  // IF NOT EXISTS never takes anything away, so a trigger that is no longer wanted has to be
  // dropped by name.
  database.exec('DROP TRIGGER IF EXISTS trg_agent_approval_decision_workflow_binding_insert;');
  database.exec(commonIndexes);
  // SQLite refuses an index on a missing table even with IF NOT EXISTS, so only the set that fits
  // the present tables may run. The asset part adds 12 indexes, one for each listed column, such
  // as idx_asset_fabric_catalog_entries_asset_id.
  database.exec(tableExists(database, 'agent_runs') ? agentIndexes + assetIndexes : agentIndexesBeforeV5);
  database.exec(triggers);
}
