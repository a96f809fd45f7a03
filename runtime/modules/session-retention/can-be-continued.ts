/**
 * Tells open rows of `agent_runs` that can go on when the user wants it. An interrupted one is let go on or stopped on
 * the card that it is about, and there the question before a generation is answered. Once the card is in the trash
 * nobody can do either, and the run must not keep its canvas from being put away or deleted for ever.
 */
export const canBeContinued = `(
  NOT (agent_runs.status = 'queued' OR agent_runs.status = 'waiting_approval'
    AND instr(coalesce(agent_runs.approval_json, ''), '"completion":"in_process"') > 0)
  OR agent_runs.node_id IS NULL
  OR EXISTS (SELECT 1 FROM vevavi_nodes
    WHERE vevavi_nodes.id = agent_runs.node_id AND vevavi_nodes.trashed_at IS NULL))`;
