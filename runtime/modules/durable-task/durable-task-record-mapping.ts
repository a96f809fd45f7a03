/*
 * Builds task records from their rows and holds the rules that a record's state must meet. On the
 * way in, JSON columns are parsed, the spec is validated and the steps are put under their item
 * ids; only then is the state checked, since that check compares the steps with the spec. Columns
 * are cast without a look, so it is this last check that backs the types. A broken rule ends in
 * `invalid` with a label that names the place.
 */
import type { SQLiteRow } from '../../infrastructure/sqlite/record-mappers.js';
import type { ToolJson } from '../../kernel/tool-json.js';
import { readStoredFailure } from './durable-task-errors.js';
import type {
  DurableTaskLease,
  DurableTaskRecord,
  DurableTaskStatus,
  DurableTaskStep,
  DurableTaskStepStatus,
} from './durable-task-record.js';
import { type DurableTaskItem, validateDurableTaskSpec } from './durable-task-spec.js';
import { checkWholeNumber, invalid } from './durable-task-store-errors.js';

/**
 * The type argument rejects a word that is no status, but does not notice one left out. A new
 * status has to be added here too, or records that have it are refused.
 */
const taskStatuses: ReadonlySet<string> = new Set<DurableTaskStatus>([
  'queued',
  'running',
  'completed',
  'failed',
  'cancelled',
  'needs_attention',
]);
/**
 * `checkStep` refuses a status that is not listed here, so this set must grow with its type as
 * well.
 */
const stepStatuses: ReadonlySet<string> = new Set<DurableTaskStepStatus>([
  'pending',
  'running',
  'retry_wait',
  'completed',
  'failed',
  'skipped',
  'cancelled',
]);

export function isDurableTaskStatus(status: string): status is DurableTaskStatus {
  return taskStatuses.has(status);
}

/** Nothing is stored, and nothing leaves the store, that breaks these rules. */
export function checkDurableTaskRecord(record: DurableTaskRecord): void {
  if (!record.id.trim()) invalid('Durable Task Run ID must not be empty');
  // Comes before the state check, which walks the items of the spec and relies on them.
  validateDurableTaskSpec(record.spec);
  checkDurableTaskState(record);
}

/**
 * Checks the state of a record whose id and spec are known to be sound. Outputs are checked when they are written as
 * text.
 */
export function checkDurableTaskState(record: DurableTaskRecord): void {
  const { spec, steps, fatalItemId, createdAt, updatedAt } = record;
  if (!isDurableTaskStatus(record.status)) invalid('Durable Task Run status is invalid');
  checkProgress(record.progress, 'Durable Task Run');
  checkWholeNumber(createdAt, 0, 'Durable Task Run createdAt');
  checkWholeNumber(updatedAt, 0, 'Durable Task Run updatedAt');
  if (updatedAt < createdAt) invalid('Durable Task Run updatedAt must not precede createdAt');
  if (fatalItemId !== undefined && !spec.items.some(({ id }) => id === fatalItemId)) {
    invalid('Durable Task Run fatalItemId does not belong to the current spec');
  }
  // The count and the lookup work together: for items `a` and `b`, steps `a` and `c` have the
  // right count but lack `b`, while a third step fails the count.
  if (Object.keys(steps).length !== spec.items.length || !spec.items.every(({ id }) => Object.hasOwn(steps, id))) {
    invalid('Durable Task Items must correspond exactly to spec items');
  }
  for (const item of spec.items) checkStep(steps[item.id]!, item);
}

function checkStep(step: DurableTaskStep, item: DurableTaskItem): void {
  const label = `Step ${item.id}`;
  if (step.itemId !== item.id) invalid(`${label} identity does not match`);
  if (!stepStatuses.has(step.status)) invalid(`${label} status is invalid`);
  checkWholeNumber(step.attempt, 0, `${label} attempt`);
  checkWholeNumber(step.maxAttempts, 1, `${label} maxAttempts`);
  if (step.attempt > step.maxAttempts) invalid(`${label} attempt exceeds maxAttempts`);
  // An item without `retry` has exactly one attempt. Changing the retries in a spec without
  // changing its step makes the record invalid.
  if (step.maxAttempts !== (item.retry?.maxAttempts ?? 1)) invalid(`${label} maxAttempts does not match the spec`);
  checkProgress(step.progress, label);
  if (step.nextAttemptAt !== undefined) checkWholeNumber(step.nextAttemptAt, 0, `${label} nextAttemptAt`);
  if (step.status !== 'running') {
    // Lease and status go together: a change that ends a step or sends it back to wait must also
    // drop its lease.
    if (step.lease) invalid(`Non-running ${label} must not hold a lease`);
    return;
  }
  if (!step.lease) invalid(`Running ${label} is missing a lease`);
  // A running step has already counted its current attempt; 0 is left for steps that have not
  // started.
  if (step.attempt < 1) invalid(`Running ${label} is missing a valid attempt`);
  checkLease(step.lease, label);
}

function checkLease(lease: DurableTaskLease, label: string): void {
  if (!isFilledText(lease.token) || !isFilledText(lease.owner)) invalid(`${label} lease identity is invalid`);
  // Only the form is checked, not the clock. A record with an expired lease must stay readable,
  // and an empty list of resource keys passes below.
  checkWholeNumber(lease.expiresAt, 0, `${label} lease expiresAt`);
  if (!Array.isArray(lease.resourceKeys) || !lease.resourceKeys.every(isFilledText)) {
    invalid(`${label} lease resourceKeys is invalid`);
  }
}

/** `items` in the order of the spec. */
export function readDurableTaskRecord(task: SQLiteRow, items: readonly SQLiteRow[]): DurableTaskRecord {
  const record: DurableTaskRecord = {
    id: task.task_id as string,
    spec: validateDurableTaskSpec(parsedJson(task.spec_json, 'Durable Task spec')),
    status: task.status as DurableTaskStatus,
    progress: task.progress as number,
    steps: Object.fromEntries(items.map((item) => [item.item_id, readStep(item)])),
    cancelRequested: task.cancel_requested === 1,
    ...present('fatalItemId', task.fatal_item_id),
    createdAt: task.created_at_ms as number,
    updatedAt: task.updated_at_ms as number,
  };
  checkDurableTaskState(record);
  return record;
}

function readStep(row: SQLiteRow): DurableTaskStep {
  const label = `Step ${row.item_id}`;
  // NULL columns leave their members out. An output of null is stored as the text `null`, so it
  // stays distinct from no output. The token alone decides whether there is a lease; if its other
  // columns are empty, the read is refused. One error text can give both `error` and `reason`.
  return {
    itemId: row.item_id as string,
    status: row.status as DurableTaskStepStatus,
    attempt: row.attempt as number,
    maxAttempts: row.max_attempts as number,
    progress: row.progress as number,
    ...present('nextAttemptAt', row.next_attempt_at_ms),
    ...(row.output_json !== null && { output: parsedJson(row.output_json, `${label} output`) as ToolJson }),
    ...(typeof row.error === 'string' && readStoredFailure(row.error)),
    ...present('detail', row.detail),
    ...(typeof row.lease_token === 'string' && {
      lease: {
        token: row.lease_token,
        owner: row.lease_owner as string,
        expiresAt: row.lease_expires_at_ms as number,
        resourceKeys: parsedJson(row.resource_keys_json, `${label} resourceKeys`) as string[],
      },
    }),
  };
}

function present(name: string, column: unknown): object {
  return column === null ? {} : { [name]: column };
}

export function jsonText(value: unknown, label: string): string {
  let text: string | undefined;
  let cause: unknown;
  try {
    text = JSON.stringify(value);
  } catch (error) {
    cause = error;
  }
  // Undefined and functions have no JSON text and get here without a cause; a cycle or a BigInt
  // makes `stringify` throw and brings one.
  return text ?? invalid(`${label} is not persistable JSON`, { cause });
}

function parsedJson(column: unknown, label: string): unknown {
  if (typeof column !== 'string') invalid(`${label} is missing`);
  try {
    return JSON.parse(column);
  } catch (cause) {
    return invalid(`${label} is corrupted`, { cause });
  }
}

function checkProgress(progress: number, label: string): void {
  // Must come before the range check, because NaN is neither below 0 nor above 100 and would pass
  // it.
  if (!Number.isFinite(progress)) invalid(`${label} progress must be a finite number`);
  if (progress < 0 || progress > 100) invalid(`${label} progress must be 0–100`);
}

function isFilledText(value: unknown): boolean {
  return typeof value === 'string' && value.trim() !== '';
}
