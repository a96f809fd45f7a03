/*
 * Reads from SQLite what is shown of one session: its summary with the timeline revision, its
 * messages, its latest runs and whether it has a standing approval. Each query goes through one
 * private helper that binds the session id, and the record mappers turn the rows into contract
 * types.
 */
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { TimelineMessage } from '../../../shared/contracts/workspace.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import {
  mapOperationRun,
  mapSessionSummary,
  mapTimelineMessage,
  type SQLiteRow,
} from '../../infrastructure/sqlite/record-mappers.js';
import type { ActiveSessionReadRepository } from './projection-repositories.js';

/**
 * The limit on runs for one reading; older ones are left out.
 */
const listedRuns = 20;

export class SQLiteActiveSessionReadRepository implements ActiveSessionReadRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  /**
   * Gives undefined when there is no such session. The count takes in every node outside the
   * trash, groups and agent work too.
   */
  findSession(sessionId: string): ReturnType<ActiveSessionReadRepository['findSession']> {
    const [row] = this.#rows(
      `SELECT *, (
         SELECT count(*) FROM vevavi_nodes WHERE vevavi_id = sessions.vevavi_id AND trashed_at IS NULL) AS node_count
       FROM sessions WHERE id = ?`,
      sessionId,
    );
    return row && { summary: mapSessionSummary(row), timelineRevision: Number(row.timeline_revision) };
  }

  hasStandingApproval(sessionId: string): boolean {
    return this.#rows('SELECT 1 FROM agent_approval_session_grants WHERE session_id = ? LIMIT 1', sessionId).length > 0;
  }

  listMessages(sessionId: string): TimelineMessage[] {
    return this.#rows('SELECT * FROM messages WHERE session_id = ? ORDER BY rowid', sessionId).map(mapTimelineMessage);
  }

  /**
   * Newest first; rowid decides between runs created at the same time.
   */
  listRuns(sessionId: string): Omit<AgentRun, 'steps'>[] {
    // The columns are named because one is left out: the stored context of a run may have megabytes.
    return this.#rows(
      `SELECT id, session_id, kernel, node_id, title, status, progress, tool_name, detail, approval_json, created_at,
         updated_at
       FROM agent_runs WHERE session_id = ? ORDER BY created_at DESC, rowid DESC LIMIT ${listedRuns}`,
      sessionId,
    ).map(mapOperationRun);
  }

  /**
   * The SQL must have exactly one placeholder, for the session id.
   */
  #rows(sql: string, sessionId: string): SQLiteRow[] {
    return this.#database.prepare<[string], SQLiteRow>(sql).all(sessionId);
  }
}
