import type { FailureReason } from '../../kernel/domain-error.js';
import type { ToolJson } from '../../kernel/tool-json.js';
import { DurableTaskValidationError, type StepFailure } from './durable-task-errors.js';
import { evaluateCondition } from './durable-task-input.js';
import {
  type DurableTaskItem,
  type DurableTaskSpec,
  durableTaskItemIdPattern,
  requireDurableTaskItem,
  validateDurableTaskSpec,
} from './durable-task-spec.js';

/** `needs_attention` comes from older stores only: nobody could tell what had become of such a task. */
export type DurableTaskStatus = 'queued' | 'running' | 'completed' | 'failed' | 'cancelled' | 'needs_attention';

export type DurableTaskStepStatus =
  'pending' | 'running' | 'retry_wait' | 'completed' | 'failed' | 'skipped' | 'cancelled';

/** The claim of one attempt. Whoever holds its token may write about the step until it expires. */
export interface DurableTaskLease {
  token: string;
  owner: string;
  /** Epoch milliseconds, like all times of tasks. */
  expiresAt: number;
  /** Held exclusively, across all tasks. */
  resourceKeys: string[];
}

/** How far one item has come. */
export interface DurableTaskStep {
  itemId: string;
  status: DurableTaskStepStatus;
  /** How many attempts have begun. */
  attempt: number;
  maxAttempts: number;
  progress: number;
  nextAttemptAt?: number;
  output?: ToolJson;
  error?: string;
  /** What the error is, where one of our own components knew it. */
  reason?: FailureReason;
  detail?: string;
  /** The lease, there exactly while the step runs. */
  lease?: DurableTaskLease;
}

export interface DurableTaskRecord {
  id: string;
  spec: DurableTaskSpec;
  status: DurableTaskStatus;
  progress: number;
  steps: Record<string, DurableTaskStep>;
  cancelRequested: boolean;
  /** The item whose failure has ended the whole task. */
  fatalItemId?: string;
  createdAt: number;
  updatedAt: number;
}

export function isTerminalDurableTaskStatus(status: DurableTaskStatus): boolean {
  return status !== 'queued' && status !== 'running';
}

export function isTerminalDurableTaskStep({ status }: Pick<DurableTaskStep, 'status'>): boolean {
  return status !== 'pending' && status !== 'running' && status !== 'retry_wait';
}

export function createDurableTaskRecord(runId: string, spec: unknown, timestamp = Date.now()): DurableTaskRecord {
  if (!durableTaskItemIdPattern.test(runId) && !/^[0-9a-f-]{8,}$/i.test(runId)) {
    throw new DurableTaskValidationError('Run ID is invalid');
  }
  const validated = validateDurableTaskSpec(spec);
  return {
    id: runId,
    spec: validated,
    status: 'queued',
    progress: 0,
    steps: Object.fromEntries(
      validated.items.map(({ id, retry }) => [
        id,
        { itemId: id, status: 'pending', attempt: 0, maxAttempts: retry?.maxAttempts ?? 1, progress: 0 },
      ]),
    ),
    cancelRequested: false,
    createdAt: timestamp,
    updatedAt: timestamp,
  };
}

export function requireDurableTaskStep(record: DurableTaskRecord, itemId: string): DurableTaskStep {
  const step = Object.hasOwn(record.steps, itemId) ? record.steps[itemId] : undefined;
  if (!step) throw new Error(`Agent Tool Call ${itemId} does not exist`);
  return step;
}

/**
 * Tells whether the token holds the lease, also when its time is over: the machine may have slept. Whoever takes the
 * step over gives it another token.
 */
export function holdsLease(step: DurableTaskStep, leaseToken: string): boolean {
  return step.status === 'running' && step.lease?.token === leaseToken;
}

/** May the item run? `skip` is final: what it depends on has ended otherwise than it needs. */
export function dependencyDecision(record: DurableTaskRecord, item: DurableTaskItem): 'wait' | 'skip' | 'ready' {
  const dependencies = item.dependsOn.map(({ itemId, outcome }) => ({
    outcome,
    step: requireDurableTaskStep(record, itemId),
  }));
  if (!dependencies.every(({ step }) => isTerminalDurableTaskStep(step))) return 'wait';
  const isMet = dependencies.every(({ outcome, step }) => {
    if (outcome === 'terminal') return true;
    return step.status === (outcome === 'success' ? 'completed' : 'failed');
  });
  return isMet && (!item.condition || evaluateCondition(record, item.condition)) ? 'ready' : 'skip';
}

/** Every item that depends on this one, directly or through others. */
export function descendantIds(record: DurableTaskRecord, itemId: string): Set<string> {
  const found = new Set<string>();
  for (let known = -1; known < found.size; ) {
    known = found.size;
    for (const item of record.spec.items) {
      if (item.dependsOn.some((dependency) => dependency.itemId === itemId || found.has(dependency.itemId))) {
        found.add(item.id);
      }
    }
  }
  return found;
}

/** What the failure of an item means for the others. Changes the record, like the functions below. */
export function applyFailurePolicy(record: DurableTaskRecord, item: DurableTaskItem, detail: string): void {
  switch (item.failurePolicy) {
    case 'fail_run':
      record.fatalItemId = item.id;
      for (const step of Object.values(record.steps)) markCancelled(step, detail);
      return;
    case 'skip_dependents':
      for (const itemId of descendantIds(record, item.id)) markSkipped(requireDurableTaskStep(record, itemId), detail);
      return;
    case 'continue':
  }
}

/** A step that has ended stays as it is. */
export function markSkipped(step: DurableTaskStep, detail: string): void {
  if (!isTerminalDurableTaskStep(step)) endStep(step, 'skipped', detail);
}

/** A step that has ended stays as it is. */
export function markCancelled(step: DurableTaskStep, detail: string): void {
  if (isTerminalDurableTaskStep(step)) return;
  endStep(step, 'cancelled', detail);
  setFailure(step, { error: 'Durable Task was cancelled' });
}

/** Nothing of an earlier failure stays. */
export function setFailure(step: DurableTaskStep, failure?: StepFailure): void {
  delete step.error;
  delete step.reason;
  Object.assign(step, failure);
}

export function endStep(
  step: DurableTaskStep,
  status: 'completed' | 'failed' | 'skipped' | 'cancelled',
  detail: string,
): void {
  step.status = status;
  step.progress = 100;
  step.detail = detail;
  delete step.nextAttemptAt;
  delete step.lease;
}

/**
 * Belongs at the beginning of a change that aggregates. When the clock was set back since the last one, times that lie
 * ahead move with it, or a wait of a second would last for hours.
 */
export function followClock(record: DurableTaskRecord, timestamp: number): void {
  const lead = record.updatedAt - timestamp;
  // Aggregation keeps `updatedAt` from falling behind `createdAt`, and there it no longer tells by how much to move.
  if (lead <= 0 || record.updatedAt === record.createdAt) return;
  for (const step of Object.values(record.steps)) {
    if (step.nextAttemptAt !== undefined) step.nextAttemptAt = Math.max(0, step.nextAttemptAt - lead);
    if (step.lease) step.lease.expiresAt = Math.max(0, step.lease.expiresAt - lead);
  }
}

/** Derives status and progress of the whole from its steps. Belongs at the end of every change. */
export function aggregateRun(record: DurableTaskRecord, timestamp: number): void {
  const steps = Object.values(record.steps);
  const isOver = steps.every(isTerminalDurableTaskStep);
  record.progress = isOver ? 100 : Math.max(record.progress, Math.min(99, weightedProgress(record)));
  record.status = isOver
    ? finalStatus(record)
    : steps.some(({ status }) => status === 'running')
      ? 'running'
      : 'queued';
  // The clock may have been set back since; a record that ends before it began could not be stored.
  record.updatedAt = Math.max(timestamp, record.createdAt);
}

function weightedProgress(record: DurableTaskRecord): number {
  let done = 0;
  let total = 0;
  for (const { id, weight = 1 } of record.spec.items) {
    done += weight * requireDurableTaskStep(record, id).progress;
    total += weight;
  }
  return Math.floor(done / total);
}

function finalStatus(record: DurableTaskRecord): DurableTaskStatus {
  if (record.cancelRequested) return 'cancelled';
  const hasFailed = ([itemId, step]: [string, DurableTaskStep]) =>
    step.status === 'failed' && requireDurableTaskItem(record.spec, itemId).failurePolicy !== 'continue';
  const steps = Object.entries(record.steps);
  if (record.fatalItemId || steps.some(hasFailed)) return 'failed';
  return steps.some(([, { status }]) => status === 'cancelled') ? 'cancelled' : 'completed';
}

/** Trimmed, each once and in one order, so that lists of keys can be compared as texts. */
export function normalizeResourceKeys(keys: readonly string[]): string[] {
  const distinct = [...new Set(keys.map((key) => key.trim()))].sort();
  if (distinct.some((key) => !key || key.length > 240)) throw new Error('Executor returned an invalid resource lock');
  return distinct;
}
