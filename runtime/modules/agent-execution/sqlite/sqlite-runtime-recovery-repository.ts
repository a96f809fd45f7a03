import type { AgentRunStatus, AgentToolCallStatus } from '../../../../shared/contracts/agent-execution.js';
import { supportedLocales } from '../../../../shared/copy/locale.js';
import { persistedConversationCopy } from '../../../../shared/copy/persisted-conversation-copy.js';
import { persistedWorkspaceCopy } from '../../../../shared/copy/persisted-workspace-copy.js';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import { pageCommandCalls } from '../../durable-task/durable-task-binding.js';
import type { RuntimeRecoveryRepository, RuntimeRecoveryTexts } from '../ports/runtime-recovery-repository.js';

/** Where an interrupted run or tool call is put. */
interface Settlement<Status> {
  status: Status;
  progress: number;
  detail: string;
}

// SQLite gives truth values as numbers.
interface InterruptedStep {
  id: string;
  hasCheckpoint: number;
  mayRetry: number;
}
interface InterruptedRun {
  id: string;
  hasCheckpoint: number;
  hasUsedUpStep: number;
}
interface InterruptedPiRun {
  id: string;
  title: string;
  hasAgentContext: number;
  hasDurableTask: number;
}

/**
 * A workspace holds every run and tool call that there ever was, and users wait for this at each start. So open ones are
 * found through indexes, and nothing is read of those that have ended.
 */
export class SQLiteRuntimeRecoveryRepository implements RuntimeRecoveryRepository {
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(database: SQLiteConnection) {
    this.#statements = prepareStatements(database);
  }

  settleInterruptedToolLoopSteps(texts: RuntimeRecoveryTexts, timestamp: string): void {
    for (const step of this.#statements.interruptedSteps.all()) {
      this.#statements.settleStep.run({ ...settledStep(step, texts), id: step.id, timestamp });
    }
  }

  listToolLoopStepIdsWithError(errors: readonly string[], timestamp: string): string[] {
    return this.#statements.stepIdsWithError.all(timestamp, JSON.stringify(errors));
  }

  settleInterruptedRuns(texts: RuntimeRecoveryTexts, timestamp: string): void {
    for (const run of this.#statements.interruptedRuns.all(texts.maxAttempts)) {
      this.#settleRun(run.id, settledRun(run, texts), timestamp);
    }
  }

  queueInterruptedPiRuns(texts: RuntimeRecoveryTexts, timestamp: string): void {
    for (const run of this.#statements.interruptedPiRuns.all()) {
      this.#settleRun(run.id, settledPiRun(run, texts), timestamp);
    }
  }

  failInProcessApprovals(texts: RuntimeRecoveryTexts, timestamp: string): void {
    for (const id of this.#statements.inProcessApprovals.all()) {
      this.#settleRun(id, failed(texts.approvalInterrupted), timestamp);
    }
  }

  readyIdleSessions(timestamp: string): void {
    this.#statements.readyIdleSessions.run(timestamp);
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

  #settleRun(id: string, settlement: Settlement<AgentRunStatus> & { toolName?: string }, timestamp: string): void {
    this.#statements.settleRun.run({ toolName: null, ...settlement, id, timestamp });
  }
}

function settledStep(
  { hasCheckpoint, mayRetry }: InterruptedStep,
  texts: RuntimeRecoveryTexts,
): Settlement<AgentToolCallStatus> & { error: string } {
  if (!hasCheckpoint) return { ...failed(texts.noCheckpoint), error: texts.noCheckpoint };
  if (!mayRetry) return { ...failed(texts.writeNeedsConfirmation), error: texts.maxAttempts };
  return { status: 'queued', progress: 8, detail: texts.waitingAfterRestart, error: texts.waitingAfterRestart };
}

function settledRun(run: InterruptedRun, texts: RuntimeRecoveryTexts): Settlement<AgentRunStatus> {
  if (run.hasUsedUpStep) return failed(texts.writeNeedsConfirmation);
  if (!run.hasCheckpoint) return failed(texts.noCheckpoint);
  return { status: 'queued', progress: 8, detail: texts.waitingAfterRestart };
}

function settledPiRun(
  { title, hasAgentContext, hasDurableTask }: InterruptedPiRun,
  texts: RuntimeRecoveryTexts,
): Settlement<AgentRunStatus> & { toolName?: string } {
  // Its task would carry it on. Without one nothing can, and a run that waits for ever would block its node. Users may
  // begin a conversation with the same words; only the run of an agent has a context of its own.
  if (commandRunTitles.has(title) && !hasAgentContext && !hasDurableTask) return failed(texts.approvalInterrupted);
  return { status: 'queued', progress: 0, detail: texts.piWaitingAfterRestart, toolName: 'agent' };
}

function failed(detail: string) {
  return { status: 'failed', progress: 100, detail } as const;
}

/** Runs that a command of the page carries out by itself, without an agent that could resume them. */
const commandRunTitles: ReadonlySet<string> = new Set(
  supportedLocales.flatMap((locale) => [
    persistedConversationCopy(locale, 'agent.run.imageTransformTitle'),
    persistedWorkspaceCopy(locale, 'run.directGenerateImage.title'),
    persistedWorkspaceCopy(locale, 'run.directGenerateVideo.title'),
    persistedWorkspaceCopy(locale, 'run.directRemoveBackground.title'),
    persistedWorkspaceCopy(locale, 'run.directExpandImage.title'),
  ]),
);

/** Asks for the rowid alone, which an index answers without reading the runs and their contexts. */
const isRunWith = (condition: string) => `run.rowid IN (SELECT rowid FROM agent_runs WHERE ${condition})`;

const hasOpenDurableStep = `EXISTS (SELECT 1 FROM agent_tool_calls step
  WHERE step.run_id = run.id AND step.execution_owner = 'durable_task' AND step.status IN ('queued', 'running'))`;

function prepareStatements(database: SQLiteConnection) {
  return {
    interruptedSteps: database.prepare<[], InterruptedStep>(`
      SELECT step.id, run.context_json IS NOT NULL AS hasCheckpoint, attempt < max_attempts AS mayRetry
      FROM agent_tool_calls step JOIN agent_runs run ON run.id = step.run_id
      WHERE step.status = 'running' AND step.execution_owner = 'tool_loop'`),
    interruptedRuns: database.prepare<[string], InterruptedRun>(`
      SELECT id, context_json IS NOT NULL AS hasCheckpoint, EXISTS (
          SELECT 1 FROM agent_tool_calls step WHERE step.run_id = run.id AND step.execution_owner = 'tool_loop'
            AND step.status = 'failed' AND step.error = ?) AS hasUsedUpStep
      FROM agent_runs run WHERE ${isRunWith("kernel <> 'pi' AND status = 'running'")} AND NOT ${hasOpenDurableStep}`),
    interruptedPiRuns: database.prepare<[], InterruptedPiRun>(`
      SELECT id, title,
        -- The question before a paid generation leaves one, too.
        instr(context_json, '"toolCallId":"${pageCommandCalls.toolCallIdPrefix}') = 0 AS hasAgentContext,
        EXISTS (SELECT 1 FROM durable_task_bindings WHERE agent_run_id = run.id) AS hasDurableTask
      FROM agent_runs run WHERE ${isRunWith("kernel = 'pi' AND status = 'running'")}`),
    inProcessApprovals: database
      .prepare<[], string>(`
        SELECT id FROM agent_runs run WHERE ${isRunWith("status = 'waiting_approval'")}
          AND CASE WHEN json_valid(approval_json) THEN approval_json ->> '$.completion' END = 'in_process'`)
      .pluck(),
    settleStep: database.prepare(`
      UPDATE agent_tool_calls SET status = @status, progress = @progress, detail = @detail, error = @error,
        updated_at = @timestamp
      WHERE id = @id`),
    settleRun: database.prepare(`
      UPDATE agent_runs SET status = @status, progress = @progress, detail = @detail, approval_json = NULL,
        tool_name = coalesce(@toolName, tool_name), updated_at = @timestamp
      WHERE id = @id`),
    // Of the failed ones just those of this start, and those that failed last. The cards of all others were refreshed by
    // the start that settled them, and if that one died too early, nothing has failed since. A clock that was set back
    // makes the last ones look younger than those of this start.
    stepIdsWithError: database
      .prepare<[string, string], string>(`
        SELECT id FROM agent_tool_calls
        WHERE (status = 'queued'
            OR status = 'failed'
              AND updated_at IN (?, (SELECT max(updated_at) FROM agent_tool_calls WHERE status = 'failed')))
          AND execution_owner = 'tool_loop' AND error IN (SELECT value FROM json_each(?))
        ORDER BY created_at, rowid`)
      .pluck(),
    // The runs of a node never show in the status of the conversation.
    readyIdleSessions: database.prepare<[string]>(`
      UPDATE sessions SET status = 'ready', updated_at = ?
      WHERE status = 'running' AND NOT EXISTS (
        SELECT 1 FROM agent_runs run WHERE run.session_id = sessions.id AND run.status = 'running'
          AND run.node_id IS NULL AND ${hasOpenDurableStep})`),
    queuedPiRuns: database.prepare<[], { runId: string; contextJson: string }>(`
      SELECT id AS runId, context_json AS contextJson FROM agent_runs run
      WHERE ${isRunWith("kernel = 'pi' AND status = 'queued'")} AND context_json IS NOT NULL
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
