import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';

export interface VevaviOperationWork {
  id: string;
  sessionId: string;
  /** The card of the work. That of a run may also be the one that gets its result. */
  nodeId: string | null;
  status: string;
  progress: number;
  detail: string | null;
}

export interface VevaviOperationRun extends VevaviOperationWork {
  title: string;
  toolName: string | null;
}

export interface VevaviOperationToolCall extends VevaviOperationWork {
  runId: string;
  runTitle: string;
  toolName: string;
  error: string | null;
}

/** Knows which runs and tool calls have which card. */
export class SQLiteVevaviOperationRepository {
  readonly #sql: SQLiteStatements;

  constructor(database: SQLiteConnection) {
    this.#sql = new SQLiteStatements(database);
  }

  /** Lists nodes in the order of the canvas, with those in the trash. */
  listOperationNodes(vevaviId: string): { id: string; isActive: boolean }[] {
    return this.#sql
      .rows<{ id: string; isActive: number }>(
        `SELECT id, trashed_at IS NULL AS isActive FROM vevavi_nodes
         WHERE vevavi_id = ? AND kind = 'operation' ORDER BY rowid`,
        vevaviId,
      )
      .map(({ id, isActive }) => ({ id, isActive: isActive === 1 }));
  }

  findRun(runId: string): VevaviOperationRun | undefined {
    return this.#sql.row(
      `SELECT id, session_id AS sessionId, node_id AS nodeId, title, status, progress, detail, tool_name AS toolName
       FROM agent_runs WHERE id = ?`,
      runId,
    );
  }

  findAgentToolCall(stepId: string): VevaviOperationToolCall | undefined {
    return this.#findToolCall('step.id = ?', stepId);
  }

  /**
   * The tool call for which a card stands: the one that the card names, or else one that names the card. It is looked up
   * through its run, because tool calls have no index for cards.
   */
  findRecoveryStep(runId: string, nodeId: string, preferredStepId: string): VevaviOperationToolCall | undefined {
    return (
      this.#findToolCall('step.run_id = ? AND step.id = ?', runId, preferredStepId) ??
      this.#findToolCall('step.run_id = ? AND step.vevavi_node_id = ?', runId, nodeId)
    );
  }

  bindRunNode(runId: string, nodeId: string, onlyWhenMissing = false): void {
    const condition = onlyWhenMissing ? 'AND node_id IS NULL' : '';
    this.#sql.change(`UPDATE agent_runs SET node_id = ? WHERE id = ? ${condition}`, nodeId, runId);
  }

  bindAgentToolCallNode(stepId: string, nodeId: string): void {
    this.#sql.change('UPDATE agent_tool_calls SET vevavi_node_id = ? WHERE id = ?', nodeId, stepId);
  }

  /** The work goes on without the card. */
  releaseNode(runId: string, nodeId: string): void {
    this.#sql.change('UPDATE agent_runs SET node_id = NULL WHERE id = ? AND node_id = ?', runId, nodeId);
    this.#sql.change(
      'UPDATE agent_tool_calls SET vevavi_node_id = NULL WHERE run_id = ? AND vevavi_node_id = ?',
      runId,
      nodeId,
    );
  }

  #findToolCall(selection: string, ...values: string[]): VevaviOperationToolCall | undefined {
    return this.#sql.row(
      `SELECT step.id, step.session_id AS sessionId, step.vevavi_node_id AS nodeId, step.status, step.progress,
         step.detail, step.error, step.run_id AS runId, run.title AS runTitle, step.tool_name AS toolName
       FROM agent_tool_calls step JOIN agent_runs run ON run.id = step.run_id WHERE ${selection}`,
      ...values,
    );
  }
}
