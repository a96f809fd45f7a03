import type { ConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import type { ToolJson } from '../../kernel/tool-json.js';
import { attemptLost, leaseExpiredError } from './durable-task-errors.js';
import type { DurableTaskExecutor } from './durable-task-executor.js';
import { resolveDurableTaskInput } from './durable-task-input.js';
import {
  aggregateRun,
  applyFailurePolicy,
  type DurableTaskLease,
  type DurableTaskRecord,
  type DurableTaskStep,
  dependencyDecision,
  endStep,
  followClock,
  isTerminalDurableTaskStatus,
  isTerminalDurableTaskStep,
  markSkipped,
  normalizeResourceKeys,
  requireDurableTaskStep,
  setFailure,
} from './durable-task-record.js';
import type { DurableTaskItem } from './durable-task-spec.js';

/** One attempt that is to begin. */
export interface DurableTaskClaim {
  runId: string;
  item: DurableTaskItem;
  attempt: number;
  input: ToolJson;
  lease: DurableTaskLease;
}

/** `output`: the work was done before, only the step does not know it. */
export type PreparedDurableTaskItem =
  { input: ToolJson; resourceKeys: string[] } | { output: ToolJson } | { error: string };

/**
 * What a claim needs of the executors, gathered before the database is locked. Items whose attempt still runs in this
 * process are left out: another one must not begin beside it.
 */
export function prepareReadySteps(
  record: DurableTaskRecord,
  parts: {
    executors: ReadonlyMap<string, DurableTaskExecutor>;
    isActive(itemId: string): boolean;
    copy: ConversationCopy;
  },
): Map<string, PreparedDurableTaskItem> {
  const prepared = new Map<string, PreparedDurableTaskItem>();
  for (const item of record.spec.items) {
    const step = requireDurableTaskStep(record, item.id);
    if (isTerminalDurableTaskStep(step) || parts.isActive(item.id)) continue;
    if (dependencyDecision(record, item) !== 'ready') continue;
    try {
      prepared.set(item.id, prepare(record, step, item, parts.executors.get(item.capability)));
    } catch (error) {
      prepared.set(item.id, { error: error instanceof Error ? error.message : parts.copy('durable.inputParseFailed') });
    }
  }
  return prepared;
}

function prepare(
  record: DurableTaskRecord,
  step: DurableTaskStep,
  item: DurableTaskItem,
  executor: DurableTaskExecutor | undefined,
): PreparedDurableTaskItem {
  const output = step.attempt > 0 ? executor?.recordedOutput?.({ runId: record.id, item }) : undefined;
  if (output !== undefined) return { output };
  const input = resolveDurableTaskInput(record, item.input);
  const resourceKeys = executor?.resourceKeys?.({ runId: record.id, item, input }) ?? [];
  return { input, resourceKeys: normalizeResourceKeys(resourceKeys) };
}

export interface DurableTaskClaimPass {
  prepared: ReadonlyMap<string, PreparedDurableTaskItem>;
  /** Items whose attempt still runs in this process, whatever the clock says of its lease. */
  isActive(itemId: string): boolean;
  /** How many steps of the task may run at once, whoever runs them. */
  concurrency: number;
  leaseDurationMs: number;
  workerId: string;
  createLeaseToken: () => string;
  copy: ConversationCopy;
  timestamp: number;
}

/** Takes lost attempts back, settles what can no longer run, and claims what can. Changes the record in place. */
export function claimReadySteps(record: DurableTaskRecord, pass: DurableTaskClaimPass): DurableTaskClaim[] {
  if (record.status === 'needs_attention') return [];
  const isOver = record.cancelRequested || isTerminalDurableTaskStatus(record.status);
  if (!isOver) {
    followClock(record, pass.timestamp);
    completeRecorded(record, pass);
    releaseExpired(record, pass);
    skipUnreachable(record, pass);
    failUnprepared(record, pass);
  }
  const claims = isOver ? [] : claim(record, pass);
  aggregateRun(record, pass.timestamp);
  return claims;
}

function completeRecorded(record: DurableTaskRecord, { prepared, copy, timestamp }: DurableTaskClaimPass): void {
  for (const { id } of record.spec.items) {
    const work = prepared.get(id);
    const step = requireDurableTaskStep(record, id);
    if (!work || !('output' in work) || isTerminalDurableTaskStep(step) || isHeld(step, timestamp)) continue;
    completeStep(step, work.output, copy);
  }
}

export function completeStep(step: DurableTaskStep, output: ToolJson | undefined, copy: ConversationCopy): void {
  endStep(step, 'completed', copy('durable.stepCompleted'));
  if (output !== undefined) step.output = output;
  setFailure(step);
}

function releaseExpired(record: DurableTaskRecord, { isActive, copy, timestamp }: DurableTaskClaimPass): void {
  for (const item of record.spec.items) {
    const step = requireDurableTaskStep(record, item.id);
    if (step.status !== 'running' || isHeld(step, timestamp) || isActive(item.id)) continue;
    if (step.attempt < step.maxAttempts) {
      delete step.lease;
      step.status = 'retry_wait';
      step.nextAttemptAt = timestamp;
      setFailure(step, { error: leaseExpiredError });
      step.detail = copy('durable.leaseExpiredRetry');
    } else {
      endStep(step, 'failed', copy('durable.leaseExpiredMaxAttempts'));
      setFailure(step, attemptLost);
      applyFailurePolicy(record, item, copy('durable.leaseExpiredFailure', { itemId: item.id }));
    }
  }
}

/** Repeats, because a skipped step may be what others wait for. */
function skipUnreachable(record: DurableTaskRecord, { copy, timestamp }: DurableTaskClaimPass): void {
  for (let hasSkipped = true; hasSkipped; ) {
    hasSkipped = false;
    for (const item of record.spec.items) {
      const step = requireDurableTaskStep(record, item.id);
      if (!isDue(step, timestamp) || dependencyDecision(record, item) !== 'skip') continue;
      markSkipped(step, copy('durable.dependencyNotMet'));
      hasSkipped = true;
    }
  }
}

/** Never retried: the same input would fail again. */
function failUnprepared(record: DurableTaskRecord, { prepared, copy }: DurableTaskClaimPass): void {
  for (const item of record.spec.items) {
    const work = prepared.get(item.id);
    const step = requireDurableTaskStep(record, item.id);
    if (!work || !('error' in work) || (step.status !== 'pending' && step.status !== 'retry_wait')) continue;
    if (dependencyDecision(record, item) !== 'ready') continue;
    const detail = copy('durable.inputPreparationFailed', { itemId: item.id });
    endStep(step, 'failed', detail);
    setFailure(step, { error: work.error });
    applyFailurePolicy(record, item, detail);
  }
}

function claim(record: DurableTaskRecord, pass: DurableTaskClaimPass): DurableTaskClaim[] {
  const running = Object.values(record.steps).flatMap(({ lease }) => lease ?? []);
  const lockedKeys = new Set(running.flatMap(({ resourceKeys }) => resourceKeys));
  const claims: DurableTaskClaim[] = [];
  for (const item of record.spec.items) {
    if (running.length + claims.length >= pass.concurrency) break;
    const work = pass.prepared.get(item.id);
    const step = requireDurableTaskStep(record, item.id);
    if (!work || !('input' in work) || !isDue(step, pass.timestamp)) continue;
    if (dependencyDecision(record, item) !== 'ready' || work.resourceKeys.some((key) => lockedKeys.has(key))) continue;
    for (const key of work.resourceKeys) lockedKeys.add(key);
    const lease = beginAttempt(step, work.resourceKeys, pass);
    claims.push({ runId: record.id, item, attempt: step.attempt, input: work.input, lease: structuredClone(lease) });
  }
  return claims;
}

function beginAttempt(step: DurableTaskStep, resourceKeys: string[], pass: DurableTaskClaimPass): DurableTaskLease {
  step.status = 'running';
  step.attempt += 1;
  step.detail = pass.copy('durable.running');
  delete step.nextAttemptAt;
  setFailure(step);
  step.lease = {
    token: pass.createLeaseToken(),
    owner: pass.workerId,
    expiresAt: pass.timestamp + pass.leaseDurationMs,
    resourceKeys,
  };
  return step.lease;
}

function isHeld(step: DurableTaskStep, timestamp: number): boolean {
  return step.lease !== undefined && step.lease.expiresAt > timestamp;
}

/** Could the step be claimed now, as far as it depends on time? */
function isDue(step: DurableTaskStep, timestamp: number): boolean {
  if (step.status === 'retry_wait') return (step.nextAttemptAt ?? 0) <= timestamp;
  return step.status === 'pending';
}

/**
 * How long a task in which nothing runs here may rest: until a retry is due or a lease of somebody else expires. 0 when
 * a step could run now; nothing when there is nothing to wait for.
 */
export function restBeforeNextClaim(record: DurableTaskRecord, timestamp: number): number | undefined {
  const steps = Object.values(record.steps);
  const isReady = record.spec.items.some(
    (item) => isDue(requireDurableTaskStep(record, item.id), timestamp) && dependencyDecision(record, item) === 'ready',
  );
  if (isReady) return 0;
  const times = steps.flatMap((step) => {
    if (step.status === 'retry_wait') return step.nextAttemptAt ?? 0;
    return step.lease?.expiresAt ?? [];
  });
  return times.length ? Math.max(0, Math.min(...times) - timestamp) : undefined;
}
