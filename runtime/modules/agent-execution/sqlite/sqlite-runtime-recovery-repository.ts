import { supportedLocales } from '../../../../shared/copy/locale.js';
import { persistedConversationCopy } from '../../../../shared/copy/persisted-conversation-copy.js';
import { persistedWorkspaceCopy } from '../../../../shared/copy/persisted-workspace-copy.js';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import type { RuntimeRecoveryRepository, RuntimeRecoveryTexts } from '../ports/runtime-recovery-repository.js';

/**
 * A workspace holds every run and tool call that there ever was, and users wait for these statements at each start. So
 * they find what is open through an index and read nothing of what has ended.
 */
export class SQLiteRuntimeRecoveryRepository implements RuntimeRecoveryRepository {
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(database: SQLiteConnection) {
    this.#statements = prepareStatements(database);
  }

  settleInterruptedToolLoopSteps(texts: RuntimeRecoveryTexts, timestamp: string): void {
    for (const statement of this.#statements.interruptedSteps) statement.run({ ...texts, timestamp });
  }

  listToolLoopStepIdsWithError(errors: readonly string[]): string[] {
    return this.#statements.stepIdsWithError.all(JSON.stringify(errors));
  }

  settleInterruptedRuns(texts: RuntimeRecoveryTexts, timestamp: string): void {
    for (const statement of this.#statements.interruptedRuns) statement.run({ ...texts, timestamp });
  }

  queueInterruptedPiRuns(texts: RuntimeRecoveryTexts, timestamp: string): void {
    this.#statements.failAbandonedCommands.run({ ...texts, timestamp, titles: JSON.stringify(commandRunTitles) });
    this.#statements.queuePiRuns.run({ ...texts, timestamp });
  }

  failInProcessApprovals(texts: RuntimeRecoveryTexts, timestamp: string): void {
    this.#statements.failInProcessApprovals.run({ ...texts, timestamp });
  }

  readyIdleSessions(timestamp: string): void {
    this.#statements.readyIdleSessions.run({ timestamp });
  }

  listQueuedPiRunsWithContext(): { runId: string; contextJson: string }[] {
    return this.#statements.queuedPiRuns.all();
  }

  listStepIdentities(runId: string): { toolCallId: string; toolName: string }[] {
    return this.#statements.stepIdentities.all(runId);
  }

  hasDurableTaskBinding(runId: string, toolCallId: string): boolean {
    return this.#statements.durableTaskBinding.get(runId, toolCallId) !== undefined;
  }

  replaceQueuedContext(runId: string, contextJson: string, timestamp: string): boolean {
    return this.#statements.replaceQueuedContext.run({ runId, contextJson, timestamp }).changes === 1;
  }
}

/** Runs that a command of the page carries out by itself, without an agent that could resume them. */
const commandRunTitles = supportedLocales.flatMap((locale) => [
  persistedConversationCopy(locale, 'agent.run.imageTransformTitle'),
  persistedWorkspaceCopy(locale, 'run.directGenerateImage.title'),
  persistedWorkspaceCopy(locale, 'run.directGenerateVideo.title'),
  persistedWorkspaceCopy(locale, 'run.directRemoveBackground.title'),
  persistedWorkspaceCopy(locale, 'run.directExpandImage.title'),
]);

/** Asks for the rowid alone, which an index answers without reading the runs and their contexts. */
const runsIn = (condition: string) => `rowid IN (SELECT rowid FROM agent_runs WHERE ${condition})`;

const openDurableStep = `SELECT 1 FROM agent_tool_calls step
  WHERE step.run_id = run.id AND step.execution_owner = 'durable_task' AND step.status IN ('queued', 'running')`;

function prepareStatements(database: SQLiteConnection) {
  const updateSteps = (outcome: string, condition: string) =>
    database.prepare(`
      UPDATE agent_tool_calls AS step SET ${outcome}, updated_at = @timestamp
      WHERE status = 'running' AND execution_owner = 'tool_loop' AND ${condition}`);
  const updateRuns = (outcome: string, condition: string) =>
    database.prepare(`UPDATE agent_runs AS run SET ${outcome}, updated_at = @timestamp WHERE ${condition}`);
  const interruptedRun = `${runsIn("kernel <> 'pi' AND status = 'running'")} AND NOT EXISTS (${openDurableStep})`;
  return {
    // Each of these takes what the ones before it have left running.
    interruptedSteps: [
      updateSteps(
        "status = 'failed', progress = 100, detail = @noCheckpoint, error = @noCheckpoint",
        'EXISTS (SELECT 1 FROM agent_runs WHERE id = step.run_id AND context_json IS NULL)',
      ),
      updateSteps(
        "status = 'queued', progress = 8, detail = @waitingAfterRestart, error = @waitingAfterRestart",
        'attempt < max_attempts',
      ),
      updateSteps("status = 'failed', progress = 100, detail = @writeNeedsConfirmation, error = @maxAttempts", 'true'),
    ],
    interruptedRuns: [
      updateRuns(
        "status = 'failed', progress = 100, detail = @writeNeedsConfirmation",
        `${interruptedRun} AND EXISTS (
          SELECT 1 FROM agent_tool_calls step WHERE step.run_id = run.id AND step.execution_owner = 'tool_loop'
            AND step.status = 'failed' AND step.error = @maxAttempts)`,
      ),
      updateRuns(
        "status = 'failed', progress = 100, detail = @noCheckpoint",
        `${interruptedRun} AND context_json IS NULL`,
      ),
      updateRuns("status = 'queued', progress = 8, detail = @waitingAfterRestart", interruptedRun),
    ],
    stepIdsWithError: database
      .prepare<[string], string>(`
        SELECT id FROM agent_tool_calls
        WHERE status IN ('queued', 'failed') AND execution_owner = 'tool_loop'
          AND error IN (SELECT value FROM json_each(?))
        ORDER BY created_at, rowid`)
      .pluck(),
    // Once there is a durable task, its recovery finishes the run.
    failAbandonedCommands: updateRuns(
      "status = 'failed', progress = 100, detail = @approvalInterrupted",
      `${runsIn("kernel = 'pi' AND status = 'running'")} AND title IN (SELECT value FROM json_each(@titles))
       AND NOT EXISTS (SELECT 1 FROM durable_task_bindings WHERE agent_run_id = run.id)`,
    ),
    queuePiRuns: updateRuns(
      "status = 'queued', progress = 0, tool_name = 'agent', detail = @piWaitingAfterRestart, approval_json = NULL",
      runsIn("kernel = 'pi' AND status = 'running'"),
    ),
    failInProcessApprovals: updateRuns(
      "status = 'failed', progress = 100, detail = @approvalInterrupted, approval_json = NULL",
      `${runsIn("status = 'waiting_approval'")}
       AND CASE WHEN json_valid(approval_json) THEN approval_json ->> '$.completion' END = 'in_process'`,
    ),
    // The runs of a node never show in the status of the conversation.
    readyIdleSessions: database.prepare(`
      UPDATE sessions SET status = 'ready', updated_at = @timestamp
      WHERE status = 'running' AND NOT EXISTS (
        SELECT 1 FROM agent_runs run WHERE run.session_id = sessions.id AND run.status = 'running'
          AND run.node_id IS NULL AND EXISTS (${openDurableStep}))`),
    queuedPiRuns: database.prepare<[], { runId: string; contextJson: string }>(`
      SELECT id AS runId, context_json AS contextJson FROM agent_runs AS run
      WHERE ${runsIn("kernel = 'pi' AND status = 'queued'")} AND context_json IS NOT NULL
        AND NOT EXISTS (SELECT 1 FROM agent_tool_batches WHERE run_id = run.id AND status = 'running')
      ORDER BY created_at, rowid`),
    stepIdentities: database.prepare<[string], { toolCallId: string; toolName: string }>(
      'SELECT tool_call_id AS toolCallId, tool_name AS toolName FROM agent_tool_calls WHERE run_id = ?',
    ),
    durableTaskBinding: database.prepare<[string, string]>(
      'SELECT 1 FROM durable_task_bindings WHERE agent_run_id = ? AND tool_call_id = ?',
    ),
    replaceQueuedContext: database.prepare(`
      UPDATE agent_runs SET context_json = @contextJson, context_revision = context_revision + 1,
        updated_at = @timestamp
      WHERE id = @runId AND status = 'queued'`),
  };
}
