/*
 * Reads what a run has finished and what is still open, and writes the rows that end it as
 * cancelled. Steps, batch items, batches and the run are changed by separate statements, so they
 * form one unit only within a transaction of the caller. Order matters: items that did succeed are
 * settled before cancelOpenBatchItems closes the rest, and both come before settleActiveBatches,
 * which derives the status of a batch from its items. The active batch and the active steps have
 * to be read before they are closed, since those reads look for open rows.
 */
import type { AgentRunStatus } from '../../../../shared/contracts/agent-execution.js';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import { optionalText } from '../../../infrastructure/sqlite/optional-text.js';
import type { AgentRunCancellationRepository } from '../ports/agent-run-cancellation-repository.js';
import { isActive } from './active-status.js';
import { withoutNulls } from './without-nulls.js';

/**
 * Both helper types derive from the port, so a changed signature there shows up as a type error
 * here.
 */
type Change<Operation extends keyof AgentRunCancellationRepository> = Parameters<
  AgentRunCancellationRepository[Operation]
>[0];
type Answer<Operation extends keyof AgentRunCancellationRepository> = ReturnType<
  AgentRunCancellationRepository[Operation]
>;

export class SQLiteAgentRunCancellationRepository implements AgentRunCancellationRepository {
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(database: SQLiteConnection) {
    this.#statements = prepareStatements(database);
  }

  getRun(runId: string): Answer<'getRun'> {
    const row = this.#statements.run.get(runId);
    if (!row) return undefined;
    // The column may hold null, so it is taken out of the row and added back through optionalText
    // instead of being spread with the rest.
    const { vevaviNodeId, ...run } = row;
    return { ...run, ...optionalText('vevaviNodeId', vevaviNodeId) };
  }

  listCompletedDurableTaskOutcomes(runId: string): Answer<'listCompletedDurableTaskOutcomes'> {
    return this.#statements.durableTaskOutcomes.all(runId);
  }

  listCompletedToolLoopOutcomes(runId: string): Answer<'listCompletedToolLoopOutcomes'> {
    return this.#statements.toolLoopOutcomes.all(runId);
  }

  /**
   * The statement is plucked, so each result is the bare id and not a row object.
   */
  listActiveStepIds(runId: string): string[] {
    return this.#statements.activeStepIds.all(runId);
  }

  findActiveBatchId(runId: string): string | undefined {
    return this.#statements.activeBatchId.get(runId);
  }

  /**
   * The LEFT JOIN keeps an item for which no step exists; its step columns are null in the row,
   * and each row passes through withoutNulls before it is returned.
   */
  listBatchItemsWithSteps(batchId: string): Answer<'listBatchItemsWithSteps'> {
    return this.#statements.batchItems.all(batchId).map(withoutNulls);
  }

  /**
   * Matches only an item that is pending or running, so an outcome already stored is not
   * overwritten. Nothing tells the caller when no row matched.
   */
  settleBatchItemSucceeded(item: Change<'settleBatchItemSucceeded'>): void {
    this.#statements.settleBatchItem.run(item);
  }

  cancelActiveSteps(runId: string, reason: string, timestamp: string): void {
    this.#statements.cancelActiveSteps.run({ runId, reason, timestamp });
  }

  /**
   * Works on the whole run, not on one batch: every item still pending or running gets the same
   * outcome, hash and error. Claim and lease are cleared with it, so a closed item no longer looks
   * held.
   */
  cancelOpenBatchItems(items: Change<'cancelOpenBatchItems'>): void {
    this.#statements.cancelOpenBatchItems.run(items);
  }

  /**
   * A batch becomes 'completed' only if no item has a status other than 'succeeded'. Items
   * succeeded, succeeded, cancelled give 'cancelled'; two succeeded items give 'completed', and so
   * does a batch without items. An item still pending at this point also makes it 'cancelled'.
   */
  settleActiveBatches(runId: string, timestamp: string): void {
    this.#statements.settleActiveBatches.run({ runId, timestamp });
  }

  /**
   * Items without a stored outcome are left out, so the list can be shorter than the batch; the
   * rest keep their ordinal order.
   */
  listBatchOutcomes(batchId: string): Answer<'listBatchOutcomes'> {
    return this.#statements.batchOutcomes.all(batchId);
  }

  /**
   * Replaces the context with the preserved one and raises its revision, so a writer that still
   * holds the earlier revision no longer matches. A run that is not active stays as it is, without
   * notice.
   */
  cancelRun(run: Change<'cancelRun'>): void {
    this.#statements.cancelRun.run(run);
  }
}

function prepareStatements(database: SQLiteConnection) {
  // Lists of steps sort by created_at and then by rowid, which settles the order of steps that
  // share a timestamp.
  return {
    run: database.prepare<
      [string],
      { sessionId: string; vevaviNodeId: string | null; status: AgentRunStatus; contextJson: string | null }
    >(`
      SELECT session_id AS sessionId, node_id AS vevaviNodeId, status, context_json AS contextJson
      FROM agent_runs WHERE id = ?`),
    durableTaskOutcomes: database.prepare<[string], Answer<'listCompletedDurableTaskOutcomes'>[number]>(`
      SELECT step.tool_call_id AS toolCallId, step.output_json AS outputJson, binding.model_tool_name AS modelToolName
      FROM agent_tool_calls step
      JOIN durable_task_bindings binding
        ON binding.agent_run_id = step.run_id AND binding.tool_call_id = step.tool_call_id
      WHERE step.run_id = ? AND step.execution_owner = 'durable_task' AND ${hasOutcome}
      ORDER BY step.created_at, step.rowid`),
    toolLoopOutcomes: database.prepare<[string], Answer<'listCompletedToolLoopOutcomes'>[number]>(`
      SELECT step.tool_call_id AS toolCallId, step.output_json AS outputJson FROM agent_tool_calls step
      WHERE step.run_id = ? AND step.execution_owner = 'tool_loop' AND ${hasOutcome}
      ORDER BY step.created_at, step.rowid`),
    activeStepIds: database
      .prepare<[string], string>(
        `SELECT id FROM agent_tool_calls WHERE run_id = ? AND ${isActive} ORDER BY created_at, rowid`,
      )
      .pluck(),
    activeBatchId: database
      .prepare<[string], string>("SELECT id FROM agent_tool_batches WHERE run_id = ? AND status = 'running'")
      .pluck(),
    batchItems: database.prepare<[string], Answer<'listBatchItemsWithSteps'>[number]>(`
      SELECT item.ordinal, item.tool_call_id AS toolCallId, item.status, step.status AS stepStatus,
        step.output_json AS stepOutputJson
      FROM agent_tool_batch_items item LEFT JOIN agent_tool_calls step USING (run_id, tool_call_id)
      WHERE item.batch_id = ? ORDER BY item.ordinal`),
    settleBatchItem: database.prepare(`
      UPDATE agent_tool_batch_items SET status = 'succeeded', outcome_json = @outcomeJson, outcome_hash = @outcomeHash,
        error = NULL, claim_token = NULL, lease_expires_at_ms = NULL, updated_at = @timestamp
      WHERE batch_id = @batchId AND ordinal = @ordinal AND status IN ('pending', 'running')`),
    cancelActiveSteps: database.prepare(`
      UPDATE agent_tool_calls SET status = 'cancelled', progress = 100, detail = @reason, error = @reason,
        updated_at = @timestamp
      WHERE run_id = @runId AND ${isActive}`),
    cancelOpenBatchItems: database.prepare(`
      UPDATE agent_tool_batch_items SET status = 'cancelled', outcome_json = @outcomeJson, outcome_hash = @outcomeHash,
        error = @error, claim_token = NULL, lease_expires_at_ms = NULL, updated_at = @timestamp
      WHERE run_id = @runId AND status IN ('pending', 'running')`),
    settleActiveBatches: database.prepare(`
      UPDATE agent_tool_batches SET revision = revision + 1, updated_at = @timestamp,
        status = CASE WHEN EXISTS (
          SELECT 1 FROM agent_tool_batch_items WHERE batch_id = agent_tool_batches.id AND status <> 'succeeded'
        ) THEN 'cancelled' ELSE 'completed' END
      WHERE run_id = @runId AND status = 'running'`),
    batchOutcomes: database.prepare<[string], Answer<'listBatchOutcomes'>[number]>(`
      SELECT tool_call_id AS toolCallId, tool_name AS toolName, outcome_json AS outcomeJson
      FROM agent_tool_batch_items WHERE batch_id = ? AND outcome_json IS NOT NULL ORDER BY ordinal`),
    cancelRun: database.prepare(`
      UPDATE agent_runs SET status = 'cancelled', progress = 100, detail = @detail, approval_json = NULL,
        context_json = @preservedContextJson, context_revision = context_revision + 1, updated_at = @timestamp
      WHERE id = @runId AND ${isActive}`),
  };
}

/**
 * Needs the alias step in the query that embeds it. It may stand below prepareStatements because
 * that function first runs in a constructor, after the module has been evaluated.
 */
const hasOutcome = "step.status = 'completed' AND step.output_json IS NOT NULL";
