/** What step 5 does to the tables of schema 4, as data: the step is measured against it. */

export const workspaceSchemaV5Version = 5;

/** Every row reaches its target, save resource leases that cannot be proven. */
export const workspaceSchemaV5Renames: readonly { source: string; target: string }[] = Object.freeze([
  { source: 'project_folders', target: 'project_folder_bindings' },
  { source: 'operation_runs', target: 'agent_runs' },
  { source: 'workflow_steps', target: 'agent_tool_calls' },
  { source: 'workflow_scheduler_v2_specs', target: 'durable_task_specs' },
  { source: 'workflow_scheduler_v2_runs', target: 'durable_tasks' },
  { source: 'workflow_scheduler_v2_steps', target: 'durable_task_items' },
  { source: 'workflow_scheduler_v2_resource_leases', target: 'durable_resource_leases' },
  { source: 'workflow_scheduler_v2_bindings', target: 'durable_task_bindings' },
]);

export const workspaceSchemaV5RetiredTables: readonly string[] = Object.freeze([
  'memories',
  'memory_fts',
  'workflow_step_edges',
  'pi_ambrel_execution_observations',
  'provider_execution_journal_meta',
  'asset_fabric_schema_state',
  'extension_installations',
  'extension_contributions',
]);

/** Rebuilt tables. Other columns may change, but these must name the same rows before and after. */
export const workspaceSchemaV5TransformedTableIdentities: readonly {
  table: string;
  identityColumns: readonly string[];
}[] = Object.freeze([
  { table: 'project_artifact_deliveries', identityColumns: ['version_id', 'project_id', 'folder_id'] },
  { table: 'agent_activity_events', identityColumns: ['event_id'] },
  { table: 'agent_inputs', identityColumns: ['id'] },
  { table: 'agent_turns', identityColumns: ['id'] },
  { table: 'agent_approval_decisions', identityColumns: ['approval_id'] },
  { table: 'agent_approval_session_grants', identityColumns: ['session_id', 'capability', 'grant_key'] },
  { table: 'agent_tool_batches', identityColumns: ['id'] },
  { table: 'agent_tool_batch_items', identityColumns: ['batch_id', 'ordinal'] },
  { table: 'artifact_versions', identityColumns: ['item_id'] },
  { table: 'artifact_lineage', identityColumns: ['child_item_id', 'parent_item_id', 'relation'] },
  { table: 'artifact_object_manifests', identityColumns: ['execution_id'] },
  { table: 'shell_runs', identityColumns: ['id'] },
  { table: 'tool_asset_effects', identityColumns: ['effect_id'] },
  { table: 'artifact_verifications', identityColumns: ['id'] },
]);

/** Audit records by the module that keeps them: deleting a conversation must not delete them. */
export const workspaceSchemaV5RetainedAuditOwners: readonly { owner: string; tables: readonly string[] }[] =
  Object.freeze([
    { owner: 'agent-execution', tables: ['agent_runs', 'agent_tool_calls', 'agent_activity_events'] },
    { owner: 'artifact', tables: ['artifact_versions', 'artifact_object_manifests', 'artifact_verifications'] },
    {
      owner: 'capability-security',
      tables: [
        'agent_approval_decisions',
        'provider_executions',
        'tool_receipts',
        'tool_events',
        'tool_vevavi_effects',
        'tool_asset_effects',
        'shell_runs',
      ],
    },
    {
      owner: 'durable-task',
      tables: ['durable_tasks', 'durable_task_items', 'durable_task_attempts', 'durable_task_bindings'],
    },
  ]);

const changedTables = new Set([
  ...workspaceSchemaV5Renames.map(({ source }) => source),
  ...workspaceSchemaV5RetiredTables,
  ...workspaceSchemaV5TransformedTableIdentities.map(({ table }) => table),
  'metadata',
  'migration_journal',
  'provider_executions',
  'tool_receipts',
  'tool_events',
  'attention_items',
  'workspace_migration_quarantine',
  // Progress that agents showed only during a run becomes part of the conversation.
  'messages',
  'sessions',
]);

/** True for the tables whose every row must be the same after the step. */
export function isPreservedByWorkspaceSchemaV5(table: string): boolean {
  return !changedTables.has(table) && !table.startsWith('asset_fabric_');
}
