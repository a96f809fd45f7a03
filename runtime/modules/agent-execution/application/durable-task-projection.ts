/*
 * Holds the rules by which a durable task item may appear as a tool call, apart from any storage.
 * checkProjection tests a binding and a snapshot on their own, assertShowsItem compares them with
 * a tool call that exists, and projectionOf turns the snapshot into the values to be stored. The
 * functions keep no state and report a broken rule by throwing. Values should pass checkProjection
 * first, since projectionOf itself checks nothing.
 */
import type { AgentToolCall, AgentToolCallStatus, ToolStepKind } from '../../../../shared/contracts/agent-execution.js';
import type { ConversationCopy } from '../../../../shared/copy/persisted-conversation-copy.js';
import { isRecord } from '../../../../shared/values/is-record.js';
import { canonicalizeProviderInput } from '../../../kernel/canonicalize-provider-input.js';
import type { ToolJsonObject } from '../../../kernel/tool-json.js';
import { storedStepFailure } from '../../durable-task/durable-task-errors.js';
import type { DurableTaskStep, DurableTaskStepStatus } from '../../durable-task/durable-task-record.js';
import type { AgentToolCallProjection } from '../ports/agent-tool-call-repository.js';

/** Which tool call of which run shows the item of a task. */
export interface DurableTaskProjectionBinding {
  agentRunId: string;
  sessionId: string;
  toolCallId: string;
  capability: string;
  kind: ToolStepKind;
  durableTaskId: string;
  durableTaskItemId: string;
  input: ToolJsonObject;
}

export type DurableTaskStepSnapshot = Pick<
  DurableTaskStep,
  'itemId' | 'status' | 'attempt' | 'maxAttempts' | 'progress' | 'output' | 'error' | 'reason' | 'detail'
>;

/**
 * Several step statuses share one shown status, so the mapping cannot be reversed: a queued call
 * may be new or waiting for a retry. The Record type makes the compiler ask for an entry when a
 * step status is added.
 */
const shownStatuses: Readonly<Record<DurableTaskStepStatus, AgentToolCallStatus>> = {
  pending: 'queued',
  retry_wait: 'queued',
  running: 'running',
  completed: 'completed',
  failed: 'failed',
  skipped: 'cancelled',
  cancelled: 'cancelled',
};

/** How the tool call shows the item. */
export function projectionOf(step: DurableTaskStepSnapshot, copy: ConversationCopy): AgentToolCallProjection {
  // Rounding makes 40.4 into 40, and 99.6 into 100 while the step is still running, so progress
  // 100 alone does not prove an end. An output of null is stored as the text null, while a missing
  // one stays undefined.
  return {
    status: shownStatuses[step.status],
    progress: Math.round(step.progress),
    detail: step.detail ?? (step.status === 'skipped' ? copy('durable.itemSkipped') : undefined),
    attempt: step.attempt,
    maxAttempts: step.maxAttempts,
    outputJson: step.output === undefined ? undefined : JSON.stringify(step.output),
    error: storedStepFailure(step),
  };
}

/**
 * Written as a record so that the compiler demands an entry for each kind; the keys then serve as
 * the list of kinds at run time.
 */
const stepKinds: Readonly<Record<ToolStepKind, true>> = { read: true, vevavi_mutation: true, creative: true };

export function checkProjection(binding: DurableTaskProjectionBinding, step: DurableTaskStepSnapshot): void {
  const { agentRunId, sessionId, toolCallId, durableTaskId, durableTaskItemId, input } = binding;
  if (![agentRunId, sessionId, toolCallId, durableTaskId, durableTaskItemId].every((id) => id.trim())) {
    throw new Error('Durable Task binding identity is incomplete');
  }
  checkCapability(binding.capability);
  // Asks for own keys only, so an inherited name such as toString is not taken for a kind.
  if (!Object.hasOwn(stepKinds, binding.kind)) throw new Error('Durable Task kind is invalid');
  if (!isRecord(input)) throw new Error('Durable Task input must be an object');
  if (step.itemId !== durableTaskItemId) throw new Error('Durable Task item identity does not match');
  const { attempt, maxAttempts, progress } = step;
  // Attempt 0 is valid and stands before the first try, but at least one attempt must be allowed:
  // 0 of 1 and 2 of 2 pass, 0 of 0 and 3 of 2 do not.
  const hasValidAttempt =
    Number.isSafeInteger(attempt) &&
    Number.isSafeInteger(maxAttempts) &&
    attempt >= 0 &&
    maxAttempts >= Math.max(1, attempt);
  if (!hasValidAttempt) throw new Error('Durable Task attempt is invalid');
  // Written as a negated range because every comparison with NaN is false; testing for below 0 or
  // above 100 would let NaN through.
  if (!(progress >= 0 && progress <= 100)) throw new Error('Durable Task progress is invalid');
}

/**
 * Accepts 1 to 128 characters, the first of them a lower-case letter.
 */
export function checkCapability(capability: string): void {
  if (!/^[a-z][a-z0-9._-]{0,127}$/.test(capability)) throw new Error('Durable Task capability is invalid');
}

/** A tool call shows one item for good; were it to change hands, one task could answer for another. */
export function assertShowsItem(
  toolCall: AgentToolCall,
  binding: DurableTaskProjectionBinding,
  { maxAttempts }: DurableTaskStepSnapshot,
): void {
  // The identity is compared before the input, so a call that belongs to somebody else is reported
  // as such even if its input differs too.
  const isSame =
    toolCall.executionOwner === 'durable_task' &&
    toolCall.durableTaskId === binding.durableTaskId &&
    toolCall.durableTaskItemId === binding.durableTaskItemId &&
    toolCall.toolName === binding.capability &&
    toolCall.kind === binding.kind;
  if (!isSame) {
    throw new Error('Agent Tool Call is owned by a different execution owner or Durable Task Scheduler identity');
  }
  if (!isSameJson(toolCall.input, binding.input)) {
    throw new Error('Durable Task identity is bound to different input');
  }
  // The limit is fixed by the first report; the attempt may rise from one report to the next, but
  // not the number allowed.
  if (toolCall.maxAttempts !== maxAttempts) {
    throw new Error('Durable Task identity is bound to a different maxAttempts value');
  }
}

/** A missing value equals only another one. */
export function isSameJson(value: unknown, other: unknown): boolean {
  // Undefined is settled before the values are canonicalized, so a missing output differs from an
  // output of null.
  if (value === undefined || other === undefined) return value === other;
  // Compares canonical text, by which a:1, b:2 equals b:2, a:1.
  return canonicalizeProviderInput(value) === canonicalizeProviderInput(other);
}
