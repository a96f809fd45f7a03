/*
 * Reads runs for display and for questions about their neighbours in a session, without changing
 * anything. Each query is prepared once in the constructor and answers one method.
 */
import type { AgentRun } from '../../../../shared/contracts/agent-execution.js';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import { mapOperationRun, type SQLiteRow } from '../../../infrastructure/sqlite/record-mappers.js';
import type { AgentRunReadRepository } from '../ports/agent-run-repository.js';

export class SQLiteAgentRunReadRepository implements AgentRunReadRepository {
  readonly #run;
  readonly #latestFailed;
  readonly #otherAt;

  constructor(database: SQLiteConnection) {
    // Not the context, which can be megabytes long.
    this.#run = database.prepare<[string], SQLiteRow>(`
      SELECT id, session_id, kernel, node_id, title, status, progress, tool_name, detail, approval_json, created_at,
        updated_at
      FROM agent_runs WHERE id = ?`);
    // Embedded both in the outer query and in its subquery, so a completed run of another kernel
    // or of a node does not hide earlier failures of the conversation.
    const ofConversation = "session_id = @sessionId AND kernel = 'pi' AND node_id IS NULL";
    // Order is by rowid, not by time. With a completed run at rowid 5 and failed ones at 3, 7 and
    // 9, the result is 7 and 9; with none completed, coalesce gives 0 and all three are listed.
    this.#latestFailed = database.prepare<{ sessionId: string }, Pick<AgentRun, 'id' | 'createdAt'>>(`
      SELECT id, created_at AS createdAt FROM agent_runs
      WHERE ${ofConversation} AND status = 'failed' AND rowid > coalesce(
        (SELECT max(rowid) FROM agent_runs WHERE ${ofConversation} AND status = 'completed'), 0)
      ORDER BY rowid`);
    // BETWEEN includes both ends and compares text, so the time must have the format of the stored
    // timestamps.
    this.#otherAt = database.prepare<{ runId: string; time: string }>(`
      SELECT 1 FROM agent_runs run JOIN agent_runs other USING (session_id)
      WHERE run.id = @runId AND other.id <> run.id AND @time BETWEEN other.created_at AND other.updated_at`);
  }

  get(runId: string): Omit<AgentRun, 'steps'> | undefined {
    const row = this.#run.get(runId);
    return row && mapOperationRun(row);
  }

  listLatestFailed(sessionId: string): Pick<AgentRun, 'id' | 'createdAt'>[] {
    return this.#latestFailed.all({ sessionId });
  }

  hasOtherAt(runId: string, time: string): boolean {
    return this.#otherAt.get({ runId, time }) !== undefined;
  }
}
