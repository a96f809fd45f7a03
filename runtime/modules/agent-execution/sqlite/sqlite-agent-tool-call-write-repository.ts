/*
 * Stores new tool calls and moves them from one status to another. The inserts differ in their
 * starting state and owner and share one private method, while the changes are prepared UPDATE
 * statements. Where a status must not be overwritten, the condition stands in the WHERE clause, so
 * check and change are one step. Methods that return a boolean give false when no row met the
 * condition, which covers an unknown id as well as a call that has moved on. Each update also sets
 * updated_at to the timestamp given by the caller.
 */
import type { ConversationCopy } from '../../../../shared/copy/persisted-conversation-copy.js';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import { insertRow } from '../../../infrastructure/sqlite/insert-row.js';
import type {
  AgentToolCallProjection,
  AgentToolCallRow,
  AgentToolCallWriteRepository,
} from '../ports/agent-tool-call-repository.js';
import { isActive } from './active-status.js';

/**
 * Takes the type of the first argument from the port, so a change to the port's method reaches the
 * implementation by itself.
 */
type Change<Operation extends keyof AgentToolCallWriteRepository> = Parameters<
  AgentToolCallWriteRepository[Operation]
>[0];

export class SQLiteAgentToolCallWriteRepository implements AgentToolCallWriteRepository {
  readonly #database: SQLiteConnection;
  readonly #copy: ConversationCopy;
  readonly #statements: ReturnType<typeof prepareStatements>;

  /** The copy gives the short texts that a call shows. */
  constructor(database: SQLiteConnection, copy: ConversationCopy) {
    this.#database = database;
    this.#copy = copy;
    this.#statements = prepareStatements(database);
  }

  /**
   * The first attempt is counted at once, so a call with maxAttempts 3 has two left. No owner is
   * passed, which leaves the owner column to the default of the table.
   */
  insertToolLoopStep({ maxAttempts, ...step }: AgentToolCallRow & { maxAttempts: number }): void {
    this.#insert(step, {
      status: 'running',
      progress: 8,
      detail: this.#copy('agent.tool.started'),
      attempt: 1,
      maxAttempts,
    });
  }

  /**
   * Attempt 0 says that nothing has run yet; restart would raise it to 1, the maximum set here.
   */
  insertWaitingApprovalStep(step: AgentToolCallRow): void {
    this.#insert(step, {
      status: 'waiting_approval',
      progress: 0,
      detail: this.#copy('agent.tool.waitingApproval'),
      attempt: 0,
      maxAttempts: 1,
    });
  }

  /**
   * The step is passed twice because it carries both the identity and the state. The three owner
   * columns are written together, as the read repository throws on an owner without its ids.
   */
  insertDurableTaskAgentToolCall(step: Change<'insertDurableTaskAgentToolCall'>): void {
    this.#insert(step, step, {
      execution_owner: 'durable_task',
      durable_task_id: step.durableTaskId,
      durable_task_item_id: step.durableTaskItemId,
    });
  }

  /**
   * Replaces the state instead of merging it: an omitted detail, output or error is bound as null
   * and clears its column. A call that held the error 'Busy' loses it with the next update that
   * names none.
   */
  updateDurableTaskProjection(step: Change<'updateDurableTaskProjection'>): void {
    const { detail = null, outputJson = null, error = null } = step;
    this.#statements.updateDurableTaskProjection.run({ ...step, detail, outputJson, error });
  }

  /**
   * Has no condition on the status and does not compare attempt with the maximum, so the caller
   * must have decided that the call may run again. Attempt 1 becomes 2, the error is cleared and
   * the stored output stays.
   */
  restart(stepId: string, timestamp: string): void {
    this.#statements.restart.run({ stepId, detail: this.#copy('agent.tool.recovering'), timestamp });
  }

  cancel(stepId: string, reason: string, timestamp: string): void {
    this.#statements.cancel.run({ stepId, reason, timestamp });
  }

  /**
   * Leaves the attempt as it is. A call that is no longer active is left untouched, and the caller
   * is not told.
   */
  pauseForApproval(stepId: string, inputJson: string, timestamp: string): void {
    const detail = this.#copy('agent.tool.waitingApproval');
    this.#statements.pauseForApproval.run({ stepId, inputJson, detail, timestamp });
  }

  failInterruptedApproval(stepId: string, error: string, timestamp: string): boolean {
    return this.#statements.failInterruptedApproval.run({ stepId, error, timestamp }).changes === 1;
  }

  complete(stepId: string, outputJson: string | null, timestamp: string): boolean {
    const detail = this.#copy('agent.tool.completed');
    return this.#statements.complete.run({ stepId, outputJson, detail, timestamp }).changes === 1;
  }

  bindExternalExecution(binding: Change<'bindExternalExecution'>): boolean {
    return this.#statements.bindExternalExecution.run(binding).changes === 1;
  }

  /**
   * One object feeds both statements: the first finds the call by stepId, the second its run by
   * runId. The call is updated even if the run is not, which happens when another run of the same
   * node is active. Runs without a node never block one another, because NULL equals nothing in
   * SQL.
   */
  markProviderRecovery(recovery: Change<'markProviderRecovery'>): void {
    this.#statements.markProviderRecovery.run(recovery);
    this.#statements.reviveRun.run(recovery);
  }

  fail(failure: Change<'fail'>): boolean {
    return this.#statements.fail.run(failure).changes === 1;
  }

  /**
   * RETURNING hands back the ids of the cancelled call from the update itself, so no second query
   * is needed. The result is undefined when the call is unknown or no longer active.
   */
  cancelByToolCall(cancellation: Change<'cancelByToolCall'>): { stepId: string; sessionId: string } | undefined {
    return this.#statements.cancelByToolCall.get(cancellation);
  }

  /**
   * Matches the run, session, task, item, tool and kind besides the id, so an effect that belongs
   * elsewhere changes nothing and gives false.
   */
  completeDurableTaskEffectProjection(call: Change<'completeDurableTaskEffectProjection'>): boolean {
    return this.#statements.completeDurableTaskEffectProjection.run(call).changes === 1;
  }

  #insert(step: AgentToolCallRow, state: AgentToolCallProjection, owner: Record<string, string> = {}): void {
    insertRow(this.#database, 'agent_tool_calls', {
      id: step.id,
      run_id: step.runId,
      session_id: step.sessionId,
      tool_call_id: step.toolCallId,
      tool_name: step.toolName,
      kind: step.kind,
      ...owner,
      status: state.status,
      progress: state.progress,
      detail: state.detail ?? null,
      attempt: state.attempt,
      max_attempts: state.maxAttempts,
      input_json: step.inputJson,
      output_json: state.outputJson ?? null,
      error: state.error ?? null,
      created_at: step.timestamp,
      updated_at: step.timestamp,
    });
  }
}

function prepareStatements(database: SQLiteConnection) {
  // The condition follows an AND, so one that contains OR needs its own parentheses. The default
  // 'true' keeps the clause valid where no condition is wanted.
  const update = (assignments: string, condition = 'true') =>
    database.prepare(`
      UPDATE agent_tool_calls SET ${assignments}, updated_at = @timestamp WHERE id = @stepId AND ${condition}`);
  // isActive must start with its bare column name, because reviveRun puts "other." before it.
  // complete bars just cancelled calls, so a late result replaces a failure, while fail bars
  // completed ones too. bindExternalExecution always records the execution id but keeps the detail
  // of a completed or cancelled call.
  return {
    updateDurableTaskProjection: update(`status = @status, progress = @progress, detail = @detail, attempt = @attempt,
      max_attempts = @maxAttempts, output_json = @outputJson, error = @error`),
    restart: update("status = 'running', progress = 8, detail = @detail, attempt = attempt + 1, error = NULL"),
    cancel: update("status = 'cancelled', progress = 100, detail = @reason, error = @reason"),
    pauseForApproval: update(
      "status = 'waiting_approval', progress = 0, detail = @detail, input_json = @inputJson",
      isActive,
    ),
    failInterruptedApproval: update("status = 'failed', progress = 100, detail = @error, error = @error", isActive),
    complete: update(
      "status = 'completed', progress = 100, detail = @detail, output_json = @outputJson, error = NULL",
      "status <> 'cancelled'",
    ),
    bindExternalExecution: update(`external_execution_id = @executionId,
      detail = CASE WHEN status IN ('completed', 'cancelled') THEN detail ELSE @detail END`),
    markProviderRecovery: update("status = 'running', progress = @progress, detail = @detail, error = NULL"),
    // A node has one active run at most, and one that was started since keeps it.
    reviveRun: database.prepare(`
      UPDATE agent_runs SET status = 'running', progress = @progress, detail = @detail, updated_at = @timestamp
      WHERE id = @runId AND (status = 'failed' OR ${isActive}) AND NOT EXISTS (
        SELECT 1 FROM agent_runs other WHERE other.node_id = agent_runs.node_id AND other.id <> @runId
          AND other.${isActive})`),
    fail: update(
      'status = @status, progress = @progress, detail = @error, error = @error',
      "status NOT IN ('cancelled', 'completed')",
    ),
    cancelByToolCall: database.prepare<[object], { stepId: string; sessionId: string }>(`
      UPDATE agent_tool_calls SET status = 'cancelled', progress = 100, detail = @reason, error = @reason,
        updated_at = @timestamp
      WHERE run_id = @runId AND tool_call_id = @toolCallId AND ${isActive}
      RETURNING id AS stepId, session_id AS sessionId`),
    completeDurableTaskEffectProjection: update(
      `status = 'completed', progress = 100, detail = @detail, output_json = @outputJson, error = NULL,
       attempt = @attempt`,
      `run_id = @agentRunId AND execution_owner = 'durable_task' AND durable_task_id = @durableTaskId
       AND durable_task_item_id = @itemId AND session_id = @sessionId AND tool_call_id = @toolCallId
       AND tool_name = @capability AND kind = @kind AND status IN ('queued', 'running')`,
    ),
  };
}
