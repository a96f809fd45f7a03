const ofProject = 'project_id = ?';
const ofVevavi = 'vevavi_id IN (SELECT id FROM canvases WHERE project_id = ?)';
const ofSession = 'session_id IN (SELECT id FROM sessions WHERE project_id = ?)';
const ofRun = `run_id IN (SELECT id FROM agent_runs WHERE ${ofSession})`;

/**
 * What a project owns in the workspace database, as conditions on the project's id. Every foreign key of these tables
 * leads to another of them. What is not listed stays on this machine: credentials, the account, grants, the place of the
 * folder, shell runs and the asset catalog.
 */
export const portableSelections: Readonly<Record<string, string>> = {
  projects: 'id = ?',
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
