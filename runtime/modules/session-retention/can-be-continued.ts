/**
 * For open rows of `agent_runs`. Users let an interrupted run go on, or stop it, on the card that it is about. Once that is in
 * the trash they can do neither, and the run must not keep its canvas from being put away or deleted for ever.
 */
export const canBeContinued = `(agent_runs.status <> 'queued' OR agent_runs.node_id IS NULL OR EXISTS (
  SELECT 1 FROM vevavi_nodes WHERE vevavi_nodes.id = agent_runs.node_id AND vevavi_nodes.trashed_at IS NULL))`;
