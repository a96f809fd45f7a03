import { messageOf } from '../../shared/values/message-of.js';
import { reasonOf } from '../kernel/domain-error.js';
import type { ToolJson } from '../kernel/tool-json.js';
import { adviceInDoubt } from '../modules/agent-execution/domain/abandoned-outcome.js';
import type { DurableTaskToolOutcome } from '../modules/agent-execution/domain/durable-agent-context.js';
import { attemptLostCode, failureText, toldFailure } from '../modules/durable-task/durable-task-errors.js';
import { type DurableTaskStep, requireDurableTaskStep } from '../modules/durable-task/durable-task-record.js';
import type { BoundTask } from './bound-task-identity.js';

export function stepOf({ record, binding }: Pick<BoundTask, 'record' | 'binding'>): DurableTaskStep {
  return requireDurableTaskStep(record, binding.itemId);
}

/** What the tool has answered. Otherwise fails as the tool words it. */
export function requireOutput(task: BoundTask): ToolJson {
  const { tool } = task;
  const step = stepOf(task);
  const subject = `${tool.capability} Durable Task`;
  switch (step.status) {
    case 'completed':
      if (step.output !== undefined) return step.output;
      throw tool.executionError('invalid', `${subject} completed without output`);
    case 'failed': {
      const { reason, error, detail } = step;
      const cause =
        reason?.code === attemptLostCode
          ? 'The application ended while this ran'
          : (error ?? detail ?? 'Unknown error');
      const text = cause + (isInDoubt(task) ? adviceInDoubt : '');
      throw tool.executionError('failed', toldFailure({ error: text, ...(reason && { reason }) }), text, reason);
    }
    case 'cancelled': {
      const text = 'This was cancelled before it ended';
      throw tool.executionError('cancelled', text, text, { code: 'operation_aborted' });
    }
    default:
      throw tool.executionError('invalid', `${subject} did not reach a terminal state: ${step.status}`);
  }
}

/** Did a crash come in the middle of a change? */
function isInDoubt(task: BoundTask): boolean {
  return task.tool.stepKind !== 'read' && stepOf(task).reason?.code === attemptLostCode;
}

/** The outcome of a task for the context of the run. */
export function outcomeOf(task: BoundTask): DurableTaskToolOutcome {
  try {
    return { type: 'json', value: requireOutput(task) };
  } catch (error) {
    return failureOutcome(error);
  }
}

export function failureOutcome(error: unknown): DurableTaskToolOutcome {
  const { outcomeText, message } = (error ?? {}) as { outcomeText?: unknown; message?: unknown };
  const isText = (text: unknown): text is string => typeof text === 'string' && text.trim() !== '';
  const value = [outcomeText, message, String(error)].find(isText) ?? 'Host Tool execution failed';
  return { type: 'error-text', value: failureText(error, value) };
}

/** Another connection holds the database, for instance a backup program. */
export function isRetryableLocalError(error: unknown): boolean {
  // A refusal may quote anything, such as what a service says of its own database.
  if (reasonOf(error)) return false;
  const text = messageOf(error);
  return /SQLITE_BUSY|database is locked|database is busy/i.test(text);
}
