/*
 * Reads and writes session rows, and the few canvas, project, node, run and grant rows that belong
 * to the same operations. Calls go through `#sql`, apart from the two inserts, which hand the
 * connection to `insertRow`. No method opens a transaction, so those that change several tables
 * are atomic only inside one begun by the caller. Several updates carry the expected old state in
 * their WHERE clause, which makes them harmless to repeat or to run too late. Whole rows pass
 * through `mapSessionSummary`, and `navigationRecord` cuts the result down.
 */
import type { ApprovalMode, SessionStatus, SessionSummary } from '../../../shared/contracts/workspace.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { mapSessionSummary, type SQLiteRow } from '../../infrastructure/sqlite/record-mappers.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
import type { SessionTitleState } from './session-records.js';
import type {
  CopyableMessage,
  SessionInsert,
  SessionNavigationRecord,
  SessionRepository,
} from './session-repository.js';

export class SQLiteSessionRepository implements SessionRepository {
  readonly #database: SQLiteConnection;
  readonly #sql: SQLiteStatements;

  constructor(database: SQLiteConnection) {
    this.#database = database;
    this.#sql = new SQLiteStatements(database);
  }

  vevaviProjectId(vevaviId: string): string | undefined {
    return this.#sql.value('SELECT project_id FROM canvases WHERE id = ?', vevaviId);
  }

  projectExists(projectId: string): boolean {
    return this.#sql.exists('SELECT 1 FROM projects WHERE id = ?', projectId);
  }

  sourceExists(sessionId: string): boolean {
    return this.#sql.exists('SELECT 1 FROM sessions WHERE id = ?', sessionId);
  }

  sourceBelongsToVevavi(sessionId: string, vevaviId: string): boolean {
    return this.#sql.exists('SELECT 1 FROM sessions WHERE id = ? AND vevavi_id = ?', sessionId, vevaviId);
  }

  insertVevavi({ id, projectId, title, timestamp }: Parameters<SessionRepository['insertVevavi']>[0]): void {
    const times = { created_at: timestamp, updated_at: timestamp };
    insertRow(this.#database, 'canvases', { id, project_id: projectId, title, ...times });
  }

  /**
   * A node in the trash counts as absent.
   */
  activeNodeExists(vevaviId: string, nodeId: string): boolean {
    const sql = 'SELECT 1 FROM vevavi_nodes WHERE vevavi_id = ? AND id = ? AND trashed_at IS NULL';
    return this.#sql.exists(sql, vevaviId, nodeId);
  }

  insert(record: SessionInsert): void {
    // Options left out are stored as NULL, and a new session starts as 'ready'. The approval mode
    // is not set here, so the column's default applies.
    insertRow(this.#database, 'sessions', {
      id: record.id,
      project_id: record.projectId,
      vevavi_id: record.vevaviId,
      scope: record.scope,
      forked_from_session_id: record.forkedFromSessionId ?? null,
      opened_from_session_id: record.openedFromSessionId ?? null,
      bound_node_id: record.boundNodeId ?? null,
      model_id: record.modelId ?? null,
      thinking_level: record.thinkingLevel ?? null,
      agent_definition_id: record.agentDefinitionId,
      agent_definition_version: record.agentDefinitionVersion,
      title: record.title,
      title_state: record.titleState,
      goal: record.goal,
      status: 'ready' satisfies SessionStatus,
      created_at: record.timestamp,
      updated_at: record.timestamp,
    });
  }

  /**
   * The two ids are not checked against each other; the caller must pass the project to which the
   * canvas belongs.
   */
  touchProjectAndVevavi(projectId: string, vevaviId: string, timestamp: string): void {
    this.#sql.change('UPDATE projects SET updated_at = ? WHERE id = ?', timestamp, projectId);
    this.#sql.change('UPDATE canvases SET updated_at = ? WHERE id = ?', timestamp, vevaviId);
  }

  copyableMessages(sourceSessionId: string, vevaviId: string): CopyableMessage[] | undefined {
    // Undefined means that the session is missing or belongs elsewhere, whereas a session of this
    // canvas without messages gives an empty list.
    if (!this.sourceBelongsToVevavi(sourceSessionId, vevaviId)) return undefined;
    // In the order in which they were stored: the times are wrong after the clock was set back.
    return this.#sql.rows<CopyableMessage>(
      'SELECT role, kind, content, created_at AS createdAt FROM messages WHERE session_id = ? ORDER BY rowid',
      sourceSessionId,
    );
  }

  /**
   * Replaces both values together: leaving out the thinking level clears the stored one instead of
   * keeping it.
   */
  setModel({ sessionId, modelId, thinkingLevel, timestamp }: Parameters<SessionRepository['setModel']>[0]): boolean {
    return this.#sql.change(
      'UPDATE sessions SET model_id = ?, thinking_level = ?, updated_at = ? WHERE id = ?',
      modelId,
      thinkingLevel ?? null,
      timestamp,
      sessionId,
    );
  }

  getApprovalMode(sessionId: string): ApprovalMode | undefined {
    const mode = this.#sql.value('SELECT approval_mode FROM sessions WHERE id = ?', sessionId);
    // Undefined is passed on, so a missing session can be told from a mode. Any stored text other
    // than 'allow_all' reads as 'smart'.
    return mode === undefined || mode === 'allow_all' ? mode : 'smart';
  }

  /**
   * A run that is queued or waits for approval counts as live too, not just one that is running.
   * Runs of other kernels are ignored.
   */
  hasLivePiRun(sessionId: string): boolean {
    const sql = `SELECT 1 FROM agent_runs WHERE session_id = ? AND kernel = 'pi'
      AND status IN ('queued', 'running', 'waiting_approval')`;
    return this.#sql.exists(sql, sessionId);
  }

  setApprovalMode(sessionId: string, mode: ApprovalMode, timestamp: string): boolean {
    // Going to 'smart' also drops the approvals granted for this session, which would otherwise
    // still be there under the stricter mode. Going to 'allow_all' leaves them.
    if (mode === 'smart') this.#sql.change('DELETE FROM agent_approval_session_grants WHERE session_id = ?', sessionId);
    return this.#sql.change(
      'UPDATE sessions SET approval_mode = ?, updated_at = ? WHERE id = ?',
      mode,
      timestamp,
      sessionId,
    );
  }

  /**
   * Without a status, NULL is bound and `coalesce` keeps the present one: a 'ready' session stays
   * 'ready' and only its time changes.
   */
  touch(sessionId: string, timestamp: string, status?: SessionStatus): void {
    this.#sql.change(
      'UPDATE sessions SET status = coalesce(?, status), updated_at = ? WHERE id = ?',
      status || null,
      timestamp,
      sessionId,
    );
    // The canvas is found through the session row, so the caller needs no canvas id. For an
    // unknown session the subquery gives NULL, which matches nothing.
    this.#sql.change(
      'UPDATE canvases SET updated_at = ? WHERE id = (SELECT vevavi_id FROM sessions WHERE id = ?)',
      timestamp,
      sessionId,
    );
  }

  getGoal(sessionId: string): string | undefined {
    return this.#sql.value('SELECT goal FROM sessions WHERE id = ?', sessionId);
  }

  setGoal(sessionId: string, goal: string, timestamp: string): void {
    this.#sql.change('UPDATE sessions SET goal = ?, updated_at = ? WHERE id = ?', goal, timestamp, sessionId);
  }

  getTitleState(sessionId: string): SessionTitleState | undefined {
    return this.#sql.value<SessionTitleState>('SELECT title_state FROM sessions WHERE id = ?', sessionId);
  }

  /**
   * Applies only while the title is 'pending'. A second attempt, or one that comes after the title
   * has settled, finds no row and leaves the title alone.
   */
  setProvisionalTitle(sessionId: string, title: string, timestamp: string): boolean {
    return this.#sql.change(
      `UPDATE sessions SET title = ?, title_state = 'provisional', updated_at = ?
       WHERE id = ? AND title_state = 'pending'`,
      title,
      timestamp,
      sessionId,
    );
  }

  /**
   * The step after `setProvisionalTitle`, possible only from 'provisional'. It leaves `updated_at`
   * alone, so settling a title does not make the session the latest one in
   * `findLatestVevaviSessionId`.
   */
  settleProvisionalTitle(sessionId: string, title: string): boolean {
    return this.#sql.change(
      "UPDATE sessions SET title = ?, title_state = 'settled' WHERE id = ? AND title_state = 'provisional'",
      title,
      sessionId,
    );
  }

  getAgentDefinition(sessionId: string): ReturnType<SessionRepository['getAgentDefinition']> {
    const record = this.findNavigationRecord(sessionId);
    if (!record) return undefined;
    const { scope, agentDefinitionId, agentDefinitionVersion } = record;
    return { scope, agentDefinitionId, agentDefinitionVersion };
  }

  /**
   * Compares and sets in one statement: both the id and the version must still be those the caller
   * saw. If it expects version 2 and the row is at 3, nothing is overwritten.
   */
  replaceAgentDefinition(change: Parameters<SessionRepository['replaceAgentDefinition']>[0]): boolean {
    return this.#sql.change(
      `UPDATE sessions SET agent_definition_id = ?, agent_definition_version = ?, updated_at = ?
       WHERE id = ? AND agent_definition_id = ? AND agent_definition_version = ?`,
      change.nextId,
      change.nextVersion,
      change.timestamp,
      change.sessionId,
      change.currentId,
      change.currentVersion,
    );
  }

  findNavigationRecord(sessionId: string): SessionNavigationRecord | undefined {
    // No node count is selected here, unlike in `listForVevavi`, and `navigationRecord` drops that
    // field anyway.
    const row = this.#sql.row<SQLiteRow>('SELECT * FROM sessions WHERE id = ?', sessionId);
    return row && navigationRecord(mapSessionSummary(row));
  }

  findLatestVevaviSessionId(vevaviId: string): string | undefined {
    // Sessions bound to a node are left out. When two have the same `updated_at`, the higher rowid
    // wins, normally the one inserted later.
    return this.#sql.value(
      `SELECT id FROM sessions WHERE vevavi_id = ? AND scope = 'vevavi' AND bound_node_id IS NULL
       ORDER BY updated_at DESC, rowid DESC LIMIT 1`,
      vevaviId,
    );
  }

  listForVevavi(vevaviId: string): SessionSummary[] {
    // The canvas id is bound twice, first for the count and then for the sessions. The count
    // concerns the canvas, so each row carries the same number; nodes in the trash, groups and
    // operations are not in it.
    const rows = this.#sql.rows<SQLiteRow>(
      `SELECT *, (SELECT count(*) FROM vevavi_nodes
         WHERE vevavi_id = ? AND trashed_at IS NULL AND kind NOT IN ('group', 'operation')) AS node_count
       FROM sessions WHERE vevavi_id = ? ORDER BY created_at, id`,
      vevaviId,
      vevaviId,
    );
    return rows.map(mapSessionSummary);
  }
}

function navigationRecord(session: SessionSummary): SessionNavigationRecord {
  // The names before `record` are taken out so that the rest leaves them behind. A field added to
  // `SessionSummary` therefore ends up in the navigation record unless it is listed here too. The
  // agent definition is flattened into an id and a version.
  const { title, goal, status, approvalMode, updatedAt, nodeCount, agentDefinition, ...record } = session;
  return { ...record, agentDefinitionId: agentDefinition.id, agentDefinitionVersion: agentDefinition.version };
}
