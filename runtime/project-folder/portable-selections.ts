const ofProject = 'project_id = ?';
const ofVevavi = 'vevavi_id IN (SELECT id FROM canvases WHERE project_id = ?)';
const ofSession = 'session_id IN (SELECT id FROM sessions WHERE project_id = ?)';
const ofRun = `run_id IN (SELECT id FROM agent_runs WHERE ${ofSession})`;

/**
 * What a project owns in the workspace database, as conditions on the project's id. Every foreign key of these tables
 * leads to another of them. A table that is not listed here stands in `deliberateLosses`, or belongs to no project.
 */
export const portableSelections: Readonly<Record<string, string>> = {
  projects: 'id = ?',
  memories: 'project = ?',
  canvases: ofProject,
  sessions: ofProject,
  messages: ofSession,
  session_transcripts: ofSession,
  vevavi_views: ofVevavi,
  vevavi_nodes: ofVevavi,
  node_revisions: `node_id IN (SELECT id FROM vevavi_nodes WHERE ${ofVevavi})`,
  vevavi_edges: ofVevavi,
  vevavi_revisions: ofVevavi,
  vevavi_fragments: ofVevavi,
  agent_runs: ofSession,
  agent_inputs: ofSession,
  agent_tool_calls: ofSession,
  agent_activity_events: ofSession,
  agent_approval_decisions: ofSession,
  provider_executions: ofSession,
  agent_tool_batches: ofRun,
  agent_tool_batch_items: ofRun,
  tool_vevavi_effects: ofSession,
  tool_asset_effects: ofSession,
  artifact_versions: ofSession,
  artifact_object_manifests: ofSession,
  artifact_verifications: ofSession,
  artifact_lineage: `child_item_id IN (SELECT item_id FROM artifact_versions WHERE ${ofSession})`,
};

/** What goes with a project, a canvas or a conversation, and yet is not in the package: the reason for each table. */
export const deliberateLosses: Readonly<Record<string, string>> = {
  project_folder_bindings: 'the place of the folder on this machine',
  project_package_outbox: 'how far the package itself is behind',
  workspace_path_operations: 'renaming that is under way here',
  project_artifact_deliveries: 'is in the list of assets, which another machine proves file by file',
  shell_runs: 'commands that the user ran on this machine',
  agent_turns: 'is in the transcript',
  attention_items: 'what waits for the user of this machine',
  agent_approval_session_grants: 'what the user of this machine has allowed',
  durable_task_bindings: 'work under way, which cannot go on elsewhere',
  tool_receipts: 'proofs of effects on this machine',
  asset_fabric_scope_grants: 'who may read which library here',
  asset_fabric_session_refs: 'the asset catalog is made anew from the files',
  asset_fabric_ingests: 'the asset catalog is made anew from the files',
  asset_fabric_collect_effects: 'the personal library belongs to the user',
};

/** What the package holds for whoever reads it, and nobody takes over who opens the project: the reason for each table. */
export const leftInPackage: Readonly<Record<string, string>> = {
  vevavi_revisions: 'everybody undoes what they have done themselves',
  vevavi_fragments: 'cards kept for later, which no page offers yet',
  agent_inputs: 'is in the transcript',
  agent_tool_calls: 'is in the transcript',
  agent_activity_events: 'is made anew from the transcript',
  agent_approval_decisions: 'what the user of the other machine has allowed',
  provider_executions: 'orders belong to the account and the machine that placed them',
  agent_tool_batches: 'work that was under way on the other machine',
  agent_tool_batch_items: 'work that was under way on the other machine',
  tool_vevavi_effects: 'proofs of effects on the other machine',
  tool_asset_effects: 'proofs of effects on the other machine',
  artifact_object_manifests: 'where the other machine keeps its files',
  artifact_verifications: 'whoever uses the files checks them again',
};
