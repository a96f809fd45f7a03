import type { AgentToolCall } from '../../shared/contracts/agent-execution.js';
import type { ConversationCopy } from '../../shared/copy/persisted-conversation-copy.js';
import { projectionOf } from '../modules/agent-execution/application/durable-task-projection.js';
import { isActiveAgentStatus } from '../modules/agent-execution/domain/agent-run.js';
import type { DurableTaskToolOutcome } from '../modules/agent-execution/domain/durable-agent-context.js';
import type { DurableTaskBinding } from '../modules/durable-task/durable-task-binding.js';
import type { DurableTaskStep } from '../modules/durable-task/durable-task-record.js';
import type { DurableTaskSQLitePort } from '../modules/durable-task/durable-task-sqlite-port.js';
import type { Services } from '../store/store-services.js';
import { type BoundTask, boundTaskProjectionInput } from './bound-task-identity.js';
import { stepOf } from './bound-task-outcome.js';

export type TaskCoordinatorServices = Services<
  | 'unitOfWork'
  | 'agentRuns'
  | 'agentRunReads'
  | 'agentRunUpdates'
  | 'agentToolCallReads'
  | 'agentToolCallLifecycle'
  | 'agentToolBatchService'
  | 'durableTaskProjections'
  | 'conversationCopy'
>;

export interface BoundTaskProjectionParts {
  services: TaskCoordinatorServices;
  durableTasks: DurableTaskSQLitePort;
}

/** What the agent run learns of its tasks: a tool call that pages show, and the outcome in the context of the agent. */
export class BoundTaskProjection {
  readonly #parts: BoundTaskProjectionParts;

  constructor(parts: BoundTaskProjectionParts) {
    this.#parts = parts;
  }

  /** Tells whether there was anything new to show. */
  projectRun(task: Pick<BoundTask, 'record' | 'binding'>): boolean {
    const { services, durableTasks } = this.#parts;
    const { agentRunId, toolCallId, durableTaskId, itemId } = task.binding;
    const shown = services.agentToolCallReads.findByToolCall(agentRunId, toolCallId);
    if (shown && isShownAs(shown, stepOf(task), services.conversationCopy)) return false;
    const status = services.agentRuns.getStatus(agentRunId);
    // Such a run takes nothing more. That must not keep the task from ending; recovery sees to the rest.
    if (status === 'completed' || status === 'failed') return false;
    const { id } = services.durableTaskProjections.projectDurableTaskAgentToolCall(toProjection(task), stepOf(task));
    durableTasks.setProjectedStepId(durableTaskId, itemId, id);
    return true;
  }

  /** Ends a task that has nothing to show, because this release does not know what it was. */
  end({ agentRunId, toolCallId }: Pick<DurableTaskBinding, 'agentRunId' | 'toolCallId'>, reason: string): void {
    const { agentToolCallReads, agentToolCallLifecycle } = this.#parts.services;
    const shown = agentToolCallReads.findByToolCall(agentRunId, toolCallId);
    if (shown) agentToolCallLifecycle.failAgentToolCall(shown.id, reason);
  }

  /**
   * The run goes on from its context after a restart. One that has ended needs nothing more, and an answer that the agent
   * has had already stays, even if the task has ended otherwise since.
   */
  noteOutcome(
    { agentRunId, toolCallId, modelToolName }: Pick<DurableTaskBinding, 'agentRunId' | 'toolCallId' | 'modelToolName'>,
    output: DurableTaskToolOutcome,
  ): void {
    const { agentRuns, agentToolBatchService } = this.#parts.services;
    const status = agentRuns.getStatus(agentRunId);
    if (!status || !isActiveAgentStatus(status)) return;
    const outcome = { toolCallId, toolName: modelToolName, output };
    try {
      agentToolBatchService.checkpointDurableTaskToolCallOutcome(agentRunId, outcome);
    } catch (error) {
      if (isSQLiteError(error)) throw error;
    }
  }

  /** Completes a run that was ended as failed although its only task has succeeded. */
  completeFailedRun(task: BoundTask, detail: string): void {
    const { durableTaskProjections } = this.#parts.services;
    durableTaskProjections.recoverFailedRunCompletedDurableTask(toProjection(task), stepOf(task), detail);
  }
}

function isShownAs(toolCall: AgentToolCall, step: DurableTaskStep, copy: ConversationCopy): boolean {
  // It stays as it ended. Some effects end it themselves.
  if (!isActiveAgentStatus(toolCall.status)) return true;
  // Outputs can be long, and an open call has none.
  const { status, progress, detail, attempt } = projectionOf({ ...step, output: undefined }, copy);
  return (
    toolCall.status === status &&
    toolCall.progress === progress &&
    toolCall.detail === detail &&
    toolCall.attempt === attempt
  );
}

function toProjection({ record, binding }: Pick<BoundTask, 'record' | 'binding'>) {
  const { agentRunId, sessionId, toolCallId, capability, stepKind: kind, durableTaskId, itemId } = binding;
  return {
    agentRunId,
    sessionId,
    toolCallId,
    capability,
    kind,
    durableTaskId,
    durableTaskItemId: itemId,
    input: boundTaskProjectionInput(record.spec, binding),
  };
}

function isSQLiteError(error: unknown): boolean {
  return String((error as { code?: unknown }).code).startsWith('SQLITE');
}
