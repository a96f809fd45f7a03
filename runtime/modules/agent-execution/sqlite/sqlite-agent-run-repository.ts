/*
 * Stores runs in agent_runs and puts the condition for each change of state into the WHERE clause
 * of its UPDATE, so test and change are one step. The boolean writes return whether a row matched;
 * false means that the run is unknown or not in a state the write accepts. Writes that store or
 * clear the context also raise context_revision, which resumeFromApproval, and updateActive on
 * request, compare with what the caller last saw. The reads return narrow slices of a run, and two
 * queries tell which nodes are being worked on.
 */
import type { AgentRunStatus } from '../../../../shared/contracts/agent-execution.js';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import { optionalText } from '../../../infrastructure/sqlite/optional-text.js';
import type {
  AgentRunApprovalState,
  AgentRunCleanupState,
  AgentRunCompletionState,
  AgentRunInputState,
  AgentRunInsert,
  AgentRunRepository,
  AgentRunRowPatch,
  CardAtWork,
} from '../ports/agent-run-repository.js';
import { isActive } from './active-status.js';

type Change<Operation extends keyof AgentRunRepository> = Parameters<AgentRunRepository[Operation]>[0];

export class SQLiteAgentRunRepository implements AgentRunRepository {
  /**
   * Kept because updateActive builds its SQL on each call; the other methods use statements
   * prepared once.
   */
  readonly #database: SQLiteConnection;
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(database: SQLiteConnection) {
    this.#database = database;
    this.#statements = prepareStatements(database);
  }

  /**
   * A node in the trash counts as absent.
   */
  vevaviNodeExists(vevaviId: string, nodeId: string): boolean {
    return this.#statements.vevaviNode.get(vevaviId, nodeId) !== undefined;
  }

  /**
   * A node is taken when an active run is bound to it, or when an active call of an active run
   * names it as targetNodeId. The run given as runId is left out of both, so a run can ask whether
   * others hold its node.
   */
  isNodeTaken(nodeId: string, runId = ''): boolean {
    return this.#statements.workOnNode.get({ nodeId, runId }) !== undefined;
  }

  /**
   * One run can give several entries. A run without a node that has two running calls, on A and on
   * B, gives two, both with isBound and isWaiting false; a run bound to a node gives one. SQLite
   * has no boolean type, so the flags arrive as 0 or 1 and are compared with 1.
   */
  listCardsAtWork(): CardAtWork[] {
    return this.#statements.cardsAtWork.all().map(({ nodeId, isGone, isWaiting, isBound, durableTaskId, ...run }) => ({
      ...run,
      ...optionalText('nodeId', nodeId),
      isGone: isGone === 1,
      isWaiting: isWaiting === 1,
      isBound: isBound === 1,
      ...optionalText('durableTaskId', durableTaskId),
    }));
  }

  /**
   * The row is selected from the session and its canvas, which supply the owner ids. If either is
   * missing, the SELECT is empty, nothing is inserted and the count is 0, hence the error. A
   * missing node id is bound as null.
   */
  insert(run: AgentRunInsert): void {
    if (this.#statements.insert.run({ ...run, vevaviNodeId: run.vevaviNodeId || null }).changes !== 1) {
      throw new Error('Agent Run owner identity does not exist');
    }
  }

  updateRunningContext(runId: string, contextJson: string, timestamp: string): boolean {
    return this.#statements.updateRunningContext.run({ runId, contextJson, timestamp }).changes === 1;
  }

  /**
   * Has no condition on the status, unlike updateRunningContext, so it also changes a run that has
   * ended.
   */
  replaceContext(runId: string, contextJson: string, timestamp: string): boolean {
    return this.#statements.replaceContext.run({ runId, contextJson, timestamp }).changes === 1;
  }

  /**
   * Accepts a run that is already waiting, in which case the new approval replaces the old one.
   */
  pauseForApproval(pause: Change<'pauseForApproval'>): boolean {
    return this.#statements.pauseForApproval.run(pause).changes === 1;
  }

  /**
   * Status, approval and revision must all match, so of two decisions on the same pause only the
   * first takes effect. The approval is compared as text: the same JSON with other spacing or key
   * order does not match.
   */
  resumeFromApproval(resumption: Change<'resumeFromApproval'>): boolean {
    return this.#statements.resumeFromApproval.run(resumption).changes === 1;
  }

  /**
   * Applies to a run that is queued or running, not to one still in 'waiting_approval'. Progress
   * goes back to 8, the value a new run starts with.
   */
  queueAfterInterruptedApproval(settlement: Change<'queueAfterInterruptedApproval'>): boolean {
    return this.#statements.queueAfterInterruptedApproval.run(settlement).changes === 1;
  }

  completeActive(runId: string, detail: string, timestamp: string): boolean {
    return this.#statements.completeActive.run({ runId, detail, timestamp }).changes === 1;
  }

  /**
   * Changes just the members present in the patch. A patch of progress 40 and a new contextJson
   * sets progress, context_json, context_revision + 1 and updated_at, and leaves the other columns
   * alone.
   */
  updateActive({ runId, patch, expectedContextRevision, timestamp }: Change<'updateActive'>): boolean {
    // Undefined means keep the column, while null is written as null. Column names come from
    // patchColumns and not from the keys of the patch; the values are bound as parameters.
    const assignments = patchColumns
      .filter(([member]) => patch[member] !== undefined)
      .map(([member, column]) => `${column} = @${member}`);
    if (patch.contextJson !== undefined) assignments.push(nextRevision);
    const update = this.#database.prepare(`
      UPDATE agent_runs SET ${[...assignments, 'updated_at = @timestamp'].join(', ')}
      WHERE id = @runId AND ${isActive} AND context_revision = coalesce(@expected, context_revision)`);
    return update.run({ ...patch, runId, expected: expectedContextRevision ?? null, timestamp }).changes === 1;
  }

  /**
   * Works in any status, even on a completed run, and takes the new status from the caller. The
   * context and its revision stay, unlike in completeActive.
   */
  persistCleanupFailure(
    runId: string,
    failure: { status: AgentRunStatus; detail: string; timestamp: string },
  ): boolean {
    return this.#statements.persistCleanupFailure.run({ ...failure, runId }).changes === 1;
  }

  /**
   * Writes the same columns as completeActive but starts from 'failed', so neither can do the work
   * of the other.
   */
  recoverFailedRun(runId: string, recovery: { detail: string; timestamp: string }): boolean {
    return this.#statements.recoverFailedRun.run({ ...recovery, runId }).changes === 1;
  }

  failActiveAgentToolCalls(runId: string, reason: string, timestamp: string): void {
    this.#statements.failActiveAgentToolCalls.run({ runId, reason, timestamp });
  }

  getStatus(runId: string): AgentRunStatus | undefined {
    return this.#statements.status.get(runId);
  }

  /**
   * Null stands both for an unknown run and for a run without a context; getContextState tells the
   * two apart by returning undefined for the first.
   */
  getContext(runId: string): string | null {
    return this.#statements.context.get(runId)?.contextJson ?? null;
  }

  getContextState(runId: string): { revision: number; contextJson: string | null } | undefined {
    return this.#statements.context.get(runId);
  }

  getExecutionState(runId: string): { status: AgentRunStatus; contextJson: string | null } | undefined {
    return this.#statements.executionState.get(runId);
  }

  getInputState(runId: string): AgentRunInputState | undefined {
    return this.#statements.inputState.get(runId);
  }

  getCompletionState(runId: string): AgentRunCompletionState | undefined {
    return readState(this.#statements.completionState.get(runId));
  }

  getApprovalState(runId: string): AgentRunApprovalState | undefined {
    return readState(this.#statements.approvalState.get(runId));
  }

  getCleanupState(runId: string): AgentRunCleanupState | undefined {
    return readState(this.#statements.cleanupState.get(runId));
  }
}

type CardAtWorkRow = Pick<CardAtWork, 'runId' | 'sessionId' | 'vevaviId'> & {
  nodeId: string | null;
  isGone: 0 | 1;
  isWaiting: 0 | 1;
  isBound: 0 | 1;
  durableTaskId: string | null;
};

/** SQLite gives null where our types have a member that may be missing. */
type Stored<State> = Omit<State, 'vevaviNodeId' | 'detail'> & { vevaviNodeId: string | null; detail?: string | null };

/**
 * Leaves vevaviNodeId and detail out of the result when they are null. A query that does not
 * select detail can use this too, since detail is then undefined and takes the same path. Other
 * nulls, such as contextJson, are passed on.
 */
function readState<Row extends Stored<object>>(row: Row | undefined) {
  if (!row) return undefined;
  const { vevaviNodeId, detail, ...state } = row;
  return { ...state, ...optionalText('vevaviNodeId', vevaviNodeId), ...optionalText('detail', detail) };
}

/**
 * The satisfies clause makes a new patch member a type error until it has a column here. The
 * assertion is needed because Object.entries widens the keys to string.
 */
const patchColumns = Object.entries({
  status: 'status',
  progress: 'progress',
  toolName: 'tool_name',
  detail: 'detail',
  approvalJson: 'approval_json',
  contextJson: 'context_json',
} satisfies Record<keyof AgentRunRowPatch, string>) as [keyof AgentRunRowPatch, string][];

/**
 * Counts up from the stored value inside the UPDATE, so no earlier read is needed and no increment
 * is lost.
 */
const nextRevision = 'context_revision = context_revision + 1';

function prepareStatements(database: SQLiteConnection) {
  // The condition follows AND without parentheses, so one with a bare OR would reach rows of other
  // runs.
  const update = (assignments: string, condition: string) =>
    database.prepare(
      `UPDATE agent_runs SET ${assignments}, updated_at = @timestamp WHERE id = @runId AND ${condition}`,
    );
  // isActive is also used with a table name before it, as in agent_runs.${isActive}, so it has to
  // begin with the bare column name. CROSS JOIN makes SQLite read the tables in the written order.
  // cardsAtWork joins three sources: runs bound to a node, unbound waiting runs with the target in
  // their approval, and queued or running calls of unbound runs. json_valid stands beside
  // json_extract because the latter raises an error on malformed text.
  return {
    vevaviNode: database.prepare<[string, string]>(
      'SELECT 1 FROM vevavi_nodes WHERE vevavi_id = ? AND id = ? AND trashed_at IS NULL',
    ),
    workOnNode: database.prepare<[{ nodeId: string; runId: string }]>(`
      SELECT 1 FROM agent_runs WHERE node_id = @nodeId AND id <> @runId AND ${isActive}
      UNION ALL
      SELECT 1 FROM agent_runs CROSS JOIN agent_tool_calls AS call ON call.run_id = agent_runs.id
      WHERE agent_runs.id <> @runId AND agent_runs.${isActive} AND call.${isActive}
        AND call.tool_name = 'ambrel.cli.execute' AND json_valid(call.input_json)
        AND json_extract(call.input_json, '$.targetNodeId') = @nodeId`),
    cardsAtWork: database.prepare<[], CardAtWorkRow>(`
      WITH open AS MATERIALIZED (
        SELECT run.id, run.session_id, session.vevavi_id, run.node_id, run.approval_json,
          run.status = 'waiting_approval' AS is_waiting
        -- In this order it finds them by their index, and reads no others: this is asked after each change of a canvas.
        FROM sessions AS session CROSS JOIN agent_runs AS run ON run.session_id = session.id
        WHERE run.kernel = 'pi' AND run.${isActive}
      ), work AS (
        SELECT id, session_id, vevavi_id, node_id, is_waiting, NULL AS task_id, 1 AS is_bound
        FROM open WHERE node_id IS NOT NULL
        UNION ALL
        SELECT id, session_id, vevavi_id, json_extract(approval_json, '$.input.targetNodeId'), 1, NULL, 0
        FROM open WHERE node_id IS NULL AND is_waiting AND json_valid(approval_json)
        UNION ALL
        SELECT open.id, open.session_id, vevavi_id, json_extract(call.input_json, '$.targetNodeId'), 0,
          call.durable_task_id, 0
        FROM open CROSS JOIN agent_tool_calls AS call ON call.run_id = open.id
        WHERE open.node_id IS NULL AND call.status IN ('queued', 'running') AND call.tool_name = 'ambrel.cli.execute'
          AND json_valid(call.input_json) AND json_extract(call.input_json, '$.targetNodeId') IS NOT NULL
      )
      SELECT id AS runId, session_id AS sessionId, vevavi_id AS vevaviId, node_id AS nodeId, is_waiting AS isWaiting,
        task_id AS durableTaskId, is_bound AS isBound,
        node_id IS NOT NULL AND NOT EXISTS (
          SELECT 1 FROM vevavi_nodes WHERE vevavi_nodes.id = node_id AND trashed_at IS NULL
        ) AS isGone
      FROM work`),
    insert: database.prepare(`
      INSERT INTO agent_runs (id, session_id, owner_project_id, owner_vevavi_id, kernel, node_id, title, status,
        progress, created_at, updated_at)
      SELECT @id, sessions.id, canvases.project_id, canvases.id, @kernel, @vevaviNodeId, @title, 'running', 8,
        -- After the message that it answers, also when the clock was set back.
        MAX(@createdAt, COALESCE((SELECT MAX(created_at) FROM messages WHERE session_id = sessions.id), '')), @createdAt
      FROM sessions JOIN canvases ON canvases.id = sessions.vevavi_id WHERE sessions.id = @sessionId`),

    updateRunningContext: update(`context_json = @contextJson, ${nextRevision}`, "status = 'running'"),
    replaceContext: update(`context_json = @contextJson, ${nextRevision}`, 'true'),
    pauseForApproval: update(
      `status = 'waiting_approval', progress = @progress, tool_name = @toolName, detail = @detail,
       approval_json = @approvalJson, context_json = @contextJson, ${nextRevision}`,
      isActive,
    ),
    resumeFromApproval: update(
      `status = 'running', progress = @progress, detail = @detail, approval_json = NULL, context_json = @contextJson,
       ${nextRevision}`,
      `status = 'waiting_approval' AND approval_json = @expectedApprovalJson
       AND context_revision = @expectedContextRevision`,
    ),
    queueAfterInterruptedApproval: update(
      `status = 'queued', progress = 8, detail = @detail, approval_json = NULL, context_json = @contextJson,
       ${nextRevision}`,
      "status IN ('queued', 'running')",
    ),
    completeActive: update(completion, isActive),
    recoverFailedRun: update(completion, "status = 'failed'"),
    persistCleanupFailure: update('status = @status, progress = 100, detail = @detail, approval_json = NULL', 'true'),
    failActiveAgentToolCalls: database.prepare(`
      UPDATE agent_tool_calls SET status = 'failed', progress = 100, detail = @reason, error = @reason,
        updated_at = @timestamp
      WHERE run_id = @runId AND ${isActive}`),

    status: database.prepare<[string], AgentRunStatus>('SELECT status FROM agent_runs WHERE id = ?').pluck(),
    context: database.prepare<[string], { revision: number; contextJson: string | null }>(
      'SELECT context_revision AS revision, context_json AS contextJson FROM agent_runs WHERE id = ?',
    ),
    executionState: database.prepare<[string], { status: AgentRunStatus; contextJson: string | null }>(
      'SELECT status, context_json AS contextJson FROM agent_runs WHERE id = ?',
    ),
    inputState: database.prepare<[string], AgentRunInputState>(
      'SELECT session_id AS sessionId, kernel, status, context_json AS contextJson FROM agent_runs WHERE id = ?',
    ),
    completionState: database.prepare<[string], Stored<AgentRunCompletionState>>(`
      SELECT run.session_id AS sessionId, run.node_id AS vevaviNodeId, run.status, run.detail,
        run.context_json AS contextJson, session.title AS sessionTitle, session.title_state AS sessionTitleState
      FROM agent_runs run JOIN sessions session ON session.id = run.session_id WHERE run.id = ?`),
    approvalState: database.prepare<[string], Stored<AgentRunApprovalState>>(`
      SELECT session_id AS sessionId, node_id AS vevaviNodeId, status, context_json AS contextJson,
        approval_json AS approvalJson, context_revision AS contextRevision
      FROM agent_runs WHERE id = ?`),
    cleanupState: database.prepare<[string], Stored<AgentRunCleanupState>>(`
      SELECT session_id AS sessionId, node_id AS vevaviNodeId, kernel, status, detail FROM agent_runs WHERE id = ?`),
  };
}

/**
 * Shared by completeActive and recoverFailedRun. It drops the context and still raises the
 * revision, so a write that expects the earlier revision fails.
 */
const completion = `status = 'completed', progress = 100, detail = @detail, approval_json = NULL, context_json = NULL,
  ${nextRevision}`;
