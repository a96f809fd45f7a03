/*
 * Creates and fills the new tables for folder bindings, agent runs and tool calls, then rebuilds
 * the tables that refer to them. `createCoreTargets` has to come first, because the definitions
 * used by `rebuildProjectDelivery` and `rebuildAgentDependents` name its tables. It carries ids
 * over unchanged, so references held by other rows still find their target under the new table
 * name. Both rebuilds go through `rebuildTable`, which the migration of artifact facts uses as
 * well. `taskOwner` is shared by tool calls and approval decisions so that both translate the
 * owner of an execution alike.
 */
import type { SQLiteConnection } from '../../connection.js';
import { type ColumnValues, rebuildTables } from '../../migration-engine/rebuild-tables.js';

/**
 * Fills the tables that take the place of `project_folders`, `operation_runs` and `workflow_steps`; these stay until
 * everything that refers to them is rebuilt. Without "IF NOT EXISTS": a target that is there already is not ours to build on.
 *
 * Neither runs nor tool calls refer to `sessions`: what was done stays on record after its conversation is deleted. The
 * run keeps its project and canvas for the same reason.
 */
export function createCoreTargets(database: SQLiteConnection): void {
  // The tables must stand before the copy below, which fills runs before the tool calls that refer
  // to them.
  database.exec(coreTargets);
  // Ordering by rowid inserts the rows in their earlier order. A binding takes `created_at` as its
  // `verified_at` too, since that column may not be null, and `binding_kind` falls back to
  // 'local'. A run finds its project by way of its session and that session's canvas; both are
  // inner joins, so both rows must exist for the run to be copied. Its kernel 'workflow' becomes
  // 'tool_runtime', while 'pi' passes through ELSE; the CHECK accepts no other value. Two folders
  // with the same project or the same path would break a UNIQUE rule and stop the migration.
  database.exec(`
    INSERT INTO project_folder_bindings (id, project_id, canonical_path, display_name, created_at, verified_at)
    SELECT id, project_id, path, name, created_at, created_at FROM project_folders ORDER BY rowid;

    INSERT INTO agent_runs (
      id, session_id, owner_project_id, owner_vevavi_id, kernel, node_id, title, status, progress, tool_name, detail,
      approval_json, context_json, context_revision, created_at, updated_at
    )
    SELECT
      run.id, run.session_id, canvases.project_id, sessions.vevavi_id,
      CASE run.runtime_kind WHEN 'workflow' THEN 'tool_runtime' ELSE run.runtime_kind END, run.node_id, run.title,
      run.status, run.progress, run.tool_name, run.detail, run.approval_json, run.context_json, run.context_revision,
      run.created_at, run.updated_at
    FROM operation_runs AS run
    JOIN sessions ON sessions.id = run.session_id
    JOIN canvases ON canvases.id = sessions.vevavi_id
    ORDER BY run.rowid;

    INSERT INTO agent_tool_calls (
      id, run_id, session_id, tool_call_id, tool_name, kind, execution_owner, durable_task_id, durable_task_item_id,
      status, progress, detail, attempt, max_attempts, input_json, output_json, error, vevavi_node_id,
      external_execution_id, created_at, updated_at
    )
    SELECT
      id, run_id, session_id, tool_call_id, tool_name, kind, ${taskOwner}, scheduler_run_id, scheduler_item_id,
      status, progress, detail, attempt, max_attempts, input_json, output_json, error, vevavi_node_id,
      external_execution_id, created_at, updated_at
    FROM workflow_steps ORDER BY rowid;
  `);
}

/** Durable tasks were "scheduler_v2" before. */
const taskOwner = "CASE execution_owner WHEN 'scheduler_v2' THEN 'durable_task' ELSE execution_owner END";

/**
 * The last CHECK on tool calls ties the owner to the task columns: 'tool_loop' needs both empty,
 * 'durable_task' needs both filled, and any other owner is refused. A step of 'scheduler_v2' with
 * run 'r1' and item 'i1' arrives as 'durable_task', 'r1', 'i1' and passes; with the item missing
 * it would be refused. `tool_call_id` is unique only within its run, so the same value may occur
 * in two runs. Deleting a run takes its tool calls along, whereas `session_id` is a plain value in
 * both tables.
 */
const coreTargets = `
CREATE TABLE project_folder_bindings (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL UNIQUE REFERENCES projects(id) ON DELETE CASCADE,
  canonical_path TEXT NOT NULL UNIQUE,
  display_name TEXT NOT NULL,
  binding_kind TEXT NOT NULL DEFAULT 'local' CHECK (binding_kind IN ('local', 'managed')),
  volume_id TEXT,
  file_id TEXT,
  authorization_ref TEXT,
  created_at TEXT NOT NULL,
  verified_at TEXT NOT NULL
);

CREATE TABLE agent_runs (
  id TEXT PRIMARY KEY,
  session_id TEXT NOT NULL,
  owner_project_id TEXT NOT NULL,
  owner_vevavi_id TEXT NOT NULL,
  kernel TEXT NOT NULL DEFAULT 'tool_runtime' CHECK (kernel IN ('tool_runtime', 'pi')),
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

CREATE TABLE agent_tool_calls (
  id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL REFERENCES agent_runs(id) ON DELETE CASCADE,
  session_id TEXT NOT NULL,
  tool_call_id TEXT NOT NULL,
  tool_name TEXT NOT NULL,
  kind TEXT NOT NULL,
  execution_owner TEXT NOT NULL DEFAULT 'tool_loop',
  durable_task_id TEXT,
  durable_task_item_id TEXT,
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
  UNIQUE (run_id, tool_call_id),
  CHECK (
    (execution_owner = 'tool_loop' AND durable_task_id IS NULL AND durable_task_item_id IS NULL)
    OR (execution_owner = 'durable_task' AND durable_task_id IS NOT NULL AND durable_task_item_id IS NOT NULL)
  )
);
`;

/** Deliveries now name a folder binding. */
export function rebuildProjectDelivery(database: SQLiteConnection): void {
  // No column values are needed: `folder_id` keeps its name, and `createCoreTargets` gave each
  // binding the id of its folder. The two last CHECKs compare truth values, so a path is present
  // exactly when the delivery is completed and an error exactly when it failed. A pending delivery
  // with a path gives 0 = 1 and is refused, as is a completed one without a path. `total_bytes`
  // must be above zero, so a delivery of an empty file cannot be stored.
  rebuildTable(
    database,
    'project_artifact_deliveries',
    `
  version_id TEXT NOT NULL,
  project_id TEXT NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  folder_id TEXT NOT NULL REFERENCES project_folder_bindings(id) ON DELETE CASCADE,
  role TEXT NOT NULL DEFAULT 'output' CHECK (role IN ('source', 'output')),
  relative_path TEXT,
  content_hash TEXT NOT NULL CHECK (length(content_hash) = 64),
  total_bytes INTEGER NOT NULL CHECK (total_bytes > 0),
  status TEXT NOT NULL CHECK (status IN ('pending', 'completed', 'failed')),
  error TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  PRIMARY KEY (version_id, project_id, folder_id),
  CHECK ((status = 'completed') = (relative_path IS NOT NULL)),
  CHECK ((status = 'failed') = (error IS NOT NULL))`,
  );
}

/** Everything that hangs on a run now names `agent_runs`; grants come after the decisions that they refer to. */
export function rebuildAgentDependents(database: SQLiteConnection): void {
  // The rebuild follows the order of the keys in `agentDependents`, which also puts batches before
  // their items. Of these tables only the approval decisions have an `execution_owner`; its CHECK
  // knows just 'tool_loop' and 'durable_task', so an earlier 'scheduler_v2' must be translated on
  // the way.
  for (const [table, definition] of Object.entries(agentDependents)) {
    rebuildTable(
      database,
      table,
      definition,
      table === 'agent_approval_decisions' ? { execution_owner: taskOwner } : {},
    );
  }
}

/** `definition` is what stands between the brackets; the table's indexes and triggers go with the earlier one. */
export function rebuildTable(
  database: SQLiteConnection,
  table: string,
  definition: string,
  values: ColumnValues = {},
): void {
  // The new table is created under the name of the earlier one, without IF NOT EXISTS, so the
  // callback succeeds only once that name is free. Name and definition become part of the SQL text
  // as they stand; callers pass constants of the migration, not values from rows. Columns that are
  // absent from `values` have no expression of their own, so a renamed column or a changed value
  // has to be listed there.
  rebuildTables(database, { [table]: values }, () => database.exec(`CREATE TABLE ${table} (${definition}\n);`));
}

/**
 * Tables differ in what happens when a conversation is deleted. Inputs and session grants refer to
 * `sessions` and go with it, while activity events and approval decisions hold `session_id` as a
 * plain value and stay until their run is deleted. Deleting a decision also removes the session
 * grants that came from it. An attention item must name at least one of session, run or task, and
 * has a `resolved_at` exactly when it is not open: a dismissed item without that time gives 0 = 1
 * and is refused. Keep a table below those it refers to when adding one.
 */
const agentDependents = {
  agent_activity_events: `
  sequence INTEGER PRIMARY KEY AUTOINCREMENT,
  event_id TEXT NOT NULL UNIQUE,
  session_id TEXT NOT NULL,
  run_id TEXT NOT NULL REFERENCES agent_runs(id) ON DELETE CASCADE,
  run_sequence INTEGER NOT NULL CHECK (run_sequence > 0),
  activity_id TEXT NOT NULL,
  activity_json TEXT NOT NULL CHECK (json_valid(activity_json)),
  created_at TEXT NOT NULL,
  UNIQUE (run_id, run_sequence)`,
  agent_inputs: `
  id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL REFERENCES agent_runs(id) ON DELETE CASCADE,
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  content TEXT NOT NULL,
  status TEXT NOT NULL CHECK (status IN ('queued', 'injected')),
  created_at TEXT NOT NULL,
  injected_at TEXT`,
  agent_turns: `
  id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL REFERENCES agent_runs(id) ON DELETE CASCADE,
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
  UNIQUE (run_id, ordinal)`,
  attention_items: `
  id TEXT PRIMARY KEY,
  session_id TEXT,
  run_id TEXT REFERENCES agent_runs(id) ON DELETE CASCADE,
  task_id TEXT,
  kind TEXT NOT NULL,
  reason_code TEXT NOT NULL,
  detail_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(detail_json)),
  status TEXT NOT NULL DEFAULT 'open' CHECK (status IN ('open', 'resolved', 'dismissed')),
  resolution_json TEXT CHECK (resolution_json IS NULL OR json_valid(resolution_json)),
  created_at TEXT NOT NULL,
  resolved_at TEXT,
  CHECK (session_id IS NOT NULL OR run_id IS NOT NULL OR task_id IS NOT NULL),
  CHECK ((status = 'open') = (resolved_at IS NULL))`,
  agent_approval_decisions: `
  approval_id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL REFERENCES agent_runs(id) ON DELETE CASCADE,
  session_id TEXT NOT NULL,
  tool_call_id TEXT NOT NULL,
  model_tool_name TEXT NOT NULL,
  capability TEXT NOT NULL,
  execution_owner TEXT NOT NULL CHECK (execution_owner IN ('tool_loop', 'durable_task')),
  input_hash TEXT NOT NULL CHECK (length(input_hash) = 64),
  grant_json TEXT,
  grant_hash TEXT,
  approved INTEGER NOT NULL CHECK (approved IN (0, 1)),
  approval_scope TEXT NOT NULL DEFAULT 'once' CHECK (approval_scope IN ('once', 'session')),
  decided_at TEXT NOT NULL,
  UNIQUE (run_id, tool_call_id)`,
  agent_approval_session_grants: `
  session_id TEXT NOT NULL REFERENCES sessions(id) ON DELETE CASCADE,
  capability TEXT NOT NULL,
  grant_key TEXT NOT NULL,
  grant_label TEXT NOT NULL,
  source_approval_id TEXT NOT NULL REFERENCES agent_approval_decisions(approval_id) ON DELETE CASCADE,
  created_at TEXT NOT NULL,
  expires_at TEXT,
  revoked_at TEXT,
  PRIMARY KEY (session_id, capability, grant_key)`,
  agent_tool_batches: `
  id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL REFERENCES agent_runs(id) ON DELETE CASCADE,
  turn_ordinal INTEGER NOT NULL,
  batch_hash TEXT NOT NULL,
  status TEXT NOT NULL CHECK (status IN ('running', 'completed', 'failed', 'cancelled', 'needs_attention')),
  revision INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  UNIQUE (run_id, turn_ordinal),
  UNIQUE (run_id, batch_hash)`,
  agent_tool_batch_items: `
  batch_id TEXT NOT NULL REFERENCES agent_tool_batches(id) ON DELETE CASCADE,
  run_id TEXT NOT NULL REFERENCES agent_runs(id) ON DELETE CASCADE,
  ordinal INTEGER NOT NULL,
  tool_call_id TEXT NOT NULL,
  tool_name TEXT NOT NULL,
  raw_input_json TEXT NOT NULL,
  raw_input_hash TEXT NOT NULL,
  normalized_input_json TEXT NOT NULL,
  normalized_input_hash TEXT NOT NULL,
  status TEXT NOT NULL CHECK (
    status IN ('pending', 'running', 'succeeded', 'failed', 'cancelled', 'needs_attention')
  ),
  outcome_json TEXT,
  outcome_hash TEXT,
  error TEXT,
  claim_token TEXT,
  lease_expires_at_ms INTEGER,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  PRIMARY KEY (batch_id, ordinal),
  UNIQUE (run_id, tool_call_id)`,
};
