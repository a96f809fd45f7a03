/*
 * Gathers the schema versions of subsystems into `metadata`, drops the tables of schema 4, and
 * installs the indexes and the trigger of schema 5. The order matters: `unifySchemaMetadata` reads
 * tables that `dropVersion4State` removes, so it has to come first. The indexes need their target
 * tables in place and their names free; dropping a table also frees the names of its indexes.
 */
import type { SQLiteConnection } from '../../connection.js';
import { tableExists, tableRowCount } from '../../migration-engine/table-facts.js';
import { canonicalRow } from '../../migration-engine/workspace-table-digest.js';
import type { SQLiteRow } from '../../record-mappers.js';
import { legacySchedulerTables } from './legacy-scheduler-tables-v5.js';
import { quarantineRows } from './workspace-migration-quarantine-v5.js';

/**
 * `source` equals `migrated` plus `quarantined`, the same rule that the conservation check applies
 * to each retired table.
 */
interface MovedRows {
  source: number;
  migrated: number;
  quarantined: number;
}

export interface UnifiedMetadata {
  provider: MovedRows;
  assetFabric: MovedRows;
}

/** Each subsystem used to keep the version of its schema in a table of its own; now it stands in `metadata`. */
export function unifySchemaMetadata(database: SQLiteConnection, timestamp: string): UnifiedMetadata {
  // A key that `metadata` has already gets the new value instead of failing the step.
  const entry = database.prepare(
    'INSERT INTO metadata (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
  );
  // The table is optional. The SELECT is prepared only when there are rows, because preparing it
  // against an absent table would throw.
  const providerRows = tableRowCount(database, 'provider_execution_journal_meta');
  if (providerRows) {
    const rows = database.prepare<[], [string, string]>('SELECT key, value FROM provider_execution_journal_meta').raw();
    for (const [key, value] of rows.all()) entry.run(`provider_execution_journal.${key}`, value);
  }
  // Has to follow the copy, whose rows may include a `schema_version` of their own: the later
  // write wins. A workspace without the old table gets this entry too.
  entry.run('provider_execution_journal.schema_version', '1');

  // The highest version comes first: of 3, 2 and 1, version 3 goes into `metadata`, while 2 and 1
  // go into quarantine. Safe integers arrive as BigInt, so a large value loses no digits on its
  // way to text.
  const [newest, ...superseded] = tableExists(database, 'asset_fabric_schema_state')
    ? database
        .prepare<[], SQLiteRow>('SELECT version, installed_at FROM asset_fabric_schema_state ORDER BY version DESC')
        .safeIntegers()
        .all()
    : [];
  if (newest) {
    entry.run('asset_fabric.schema_version', String(newest.version));
    entry.run('asset_fabric.installed_at', String(newest.installed_at));
  }
  // Sorting the canonical texts makes the numbering in quarantine depend on content alone. The
  // quarantine table has to exist even when nothing is superseded, as the insert is prepared
  // before the first row is looked at.
  const quarantined = quarantineRows(
    database,
    { sourceTable: 'asset_fabric_schema_state', reason: 'superseded_schema_metadata', timestamp },
    superseded.map(canonicalRow).sort(),
  );
  const migrated = newest ? 1 : 0;
  // For asset fabric `source` is a sum, 1 + 2 = 3 for three versions. The independent figure is
  // the audited row count, against which the conservation check sets `migrated`.
  return {
    provider: { source: providerRows, migrated: providerRows, quarantined: 0 },
    assetFabric: { source: migrated + quarantined, migrated, quarantined },
  };
}

/** The tables in the order in which nothing refers to one any more when its turn comes. */
const version4Tables = [
  'workflow_step_edges',
  'pi_ambrel_execution_observations',
  'workflow_steps',
  'operation_runs',
  'project_folders',
  'memory_fts',
  'memories',
  'extension_contributions',
  'extension_installations',
];
/**
 * `toReversed` makes a copy. Reversing in place would turn the shared list round for its other
 * users as well.
 */
const optionalVersion4Tables = [
  'provider_execution_journal_meta',
  'asset_fabric_schema_state',
  ...legacySchedulerTables.toReversed(),
];

/** Everything in these tables has a new place, or lies in quarantine. */
export function dropVersion4State(database: SQLiteConnection): void {
  // An absent table throws here, while the optional ones below may be missing. With foreign keys
  // enabled SQLite deletes a table's rows before it drops the table, so one that is still referred
  // to could fail or take other rows along; hence the fixed order.
  for (const table of version4Tables) database.exec(`DROP TABLE ${table};`);
  for (const table of optionalVersion4Tables) database.exec(`DROP TABLE IF EXISTS ${table};`);
}

/**
 * Installs indexes without "IF NOT EXISTS": a name that is taken stands for an index of schema 4, which lacks these
 * rules.
 */
export function installWorkspaceSchemaV5Indexes(database: SQLiteConnection): void {
  for (const [name, target] of Object.entries(plainIndexes)) database.exec(`CREATE INDEX ${name} ON ${target};`);
  // Creation fails if stored rows already break the rule, such as two active runs on one node, so
  // duplicates have to be resolved beforehand.
  for (const [name, target] of Object.entries(uniqueIndexes)) {
    database.exec(`CREATE UNIQUE INDEX ${name} ON ${target};`);
  }
  // An UPDATE that reaches a row aborts, even if it would write the same value. The trigger does
  // not act on inserts or deletes.
  database.exec(`
    CREATE TRIGGER ${approvalTrigger} BEFORE UPDATE ON agent_approval_decisions
    BEGIN
      SELECT RAISE(ABORT, 'approval decision is immutable');
    END;
  `);
}

/**
 * The values are spliced into the SQL text as they stand. The exported list of names is built from
 * these keys, so an index added here appears there too.
 */
const plainIndexes = {
  idx_agent_runs_session: 'agent_runs (session_id, created_at)',
  idx_agent_runs_owner: 'agent_runs (owner_project_id, owner_vevavi_id, created_at)',
  idx_agent_inputs_run_status: 'agent_inputs (run_id, status, created_at)',
  idx_agent_activity_events_session_sequence: 'agent_activity_events (session_id, sequence)',
  idx_agent_activity_events_run_activity: 'agent_activity_events (run_id, activity_id, run_sequence)',
  idx_agent_turns_run_status: 'agent_turns (run_id, status, ordinal)',
  idx_attention_items_active_owner: 'attention_items (status, session_id, run_id, task_id, kind, created_at)',
  idx_agent_runs_session_kernel_status_node: 'agent_runs (session_id, kernel, status, node_id)',
  idx_agent_tool_calls_run: 'agent_tool_calls (run_id, created_at)',
  idx_agent_tool_calls_status: 'agent_tool_calls (status, updated_at)',
  idx_agent_tool_batch_items_run_status: 'agent_tool_batch_items (run_id, status, ordinal)',
  idx_artifact_versions_session: 'artifact_versions (session_id, created_at)',
  idx_artifact_versions_family: 'artifact_versions (session_id, family_id, version_number)',
  idx_artifact_lineage_parent: 'artifact_lineage (parent_item_id)',
  idx_artifact_object_manifests_status: 'artifact_object_manifests (status, updated_at_ms)',
  idx_artifact_object_manifests_agent_tool_call: 'artifact_object_manifests (agent_tool_call_id, status)',
  idx_shell_runs_session: 'shell_runs (session_id, started_at)',
  idx_project_artifact_deliveries_project: 'project_artifact_deliveries (project_id, updated_at)',
  idx_artifact_verifications_agent_tool_call: 'artifact_verifications (agent_tool_call_id, status, created_at)',
  idx_artifact_verifications_item: 'artifact_verifications (session_id, item_id, created_at)',
};

/** One active run on a canvas node, one tool call for a task item, one running batch in a run. */
const uniqueIndexes = {
  idx_agent_runs_node_active: `agent_runs (node_id)
    WHERE node_id IS NOT NULL AND status IN ('queued', 'running', 'waiting_approval')`,
  idx_agent_tool_calls_durable_task_identity: `agent_tool_calls (durable_task_id, durable_task_item_id)
    WHERE durable_task_id IS NOT NULL AND durable_task_item_id IS NOT NULL`,
  idx_agent_tool_batches_one_active_run: `agent_tool_batches (run_id) WHERE status = 'running'`,
};

const approvalTrigger = 'trg_agent_approval_decision_immutable';

/** What `installWorkspaceSchemaV5Indexes` leaves behind, by name. */
export const workspaceSchemaV5IndexesAndTriggers: readonly string[] = Object.freeze([
  ...Object.keys(plainIndexes),
  ...Object.keys(uniqueIndexes),
  approvalTrigger,
]);
