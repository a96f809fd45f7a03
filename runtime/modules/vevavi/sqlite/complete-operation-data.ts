import { isRecord } from '../../../../shared/values/is-record.js';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import { readStoredJson } from '../../../infrastructure/sqlite/damaged-values.js';
import type { VevaviHistoryNode } from '../domain/vevavi-history-difference.js';

/**
 * The cards of agent work, with the ids of their run and tool call in their data. In the tables only the run and the
 * call may name the card, and they let go of it once it is in the trash; undo must be able to bind them again.
 */
export function completeOperationData(
  database: SQLiteConnection,
  vevaviId: string,
  nodes: readonly VevaviHistoryNode[],
): VevaviHistoryNode[] {
  const operations = new Map<string, Record<string, unknown>>();
  for (const { id, kind, dataJson } of nodes) {
    if (kind !== 'operation') continue;
    const data = readStoredJson(dataJson, { table: 'vevavi_nodes', column: 'data_json', id });
    if (!isRecord(data)) continue;
    if (typeof data.agentToolCallId !== 'string' || typeof data.agentRunId !== 'string') operations.set(id, data);
  }
  if (operations.size === 0) return [...nodes];

  const toolCalls = toolCallsByNode(database, vevaviId);
  const runs = runsByNode(database, vevaviId);
  return nodes.map((node) => {
    const data = operations.get(node.id);
    if (!data) return node;
    const toolCall = toolCalls.get(node.id);
    if (typeof data.agentToolCallId !== 'string') data.agentToolCallId = toolCall?.id;
    if (typeof data.agentRunId !== 'string') data.agentRunId = toolCall?.runId ?? runs.get(node.id);
    return { ...node, dataJson: JSON.stringify(data) };
  });
}

const ofVevavi = 'session_id IN (SELECT id FROM sessions WHERE vevavi_id = ?)';

/** The newest of each node. */
function toolCallsByNode(database: SQLiteConnection, vevaviId: string): Map<string, { id: string; runId: string }> {
  const rows = database
    .prepare<[string], { node_id: string; id: string; run_id: string }>(
      // Through the runs, because tool calls have no index by session or node.
      `SELECT vevavi_node_id AS node_id, id, run_id FROM agent_tool_calls
       WHERE vevavi_node_id IS NOT NULL AND run_id IN (SELECT id FROM agent_runs WHERE ${ofVevavi}) ORDER BY rowid`,
    )
    .all(vevaviId);
  return new Map(rows.map((row) => [row.node_id, { id: row.id, runId: row.run_id }]));
}

function runsByNode(database: SQLiteConnection, vevaviId: string): Map<string, string> {
  const rows = database
    .prepare<[string], { node_id: string; id: string }>(
      `SELECT node_id, id FROM agent_runs WHERE node_id IS NOT NULL AND ${ofVevavi} ORDER BY rowid`,
    )
    .all(vevaviId);
  return new Map(rows.map((row) => [row.node_id, row.id]));
}
