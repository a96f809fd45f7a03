/*
 * Turns an unknown value into a `DurableTaskSpec` or throws a `DurableTaskValidationError` for the
 * first fault found. The ids of all items are read before anything else, so that an item may
 * depend on one that stands later in the list. Then each item is read in turn, its dependencies
 * before its input and condition, because those may reference direct dependencies only. The search
 * for cycles comes last, as it walks the finished spec.
 */
import { isRecord } from '../../../shared/values/is-record.js';
import type { ToolJson } from '../../kernel/tool-json.js';
import { readDurableTaskCondition, readDurableTaskReference } from './durable-task-condition.js';
import { DurableTaskValidationError } from './durable-task-errors.js';
import { copyDurableTaskJson, foldedText } from './durable-task-json.js';

/** Names the output of another item, or with `path` a part of it. */
export type DurableTaskReference = { itemId: string; path?: (string | number)[] };

/**
 * An operand holds one of the two members; one with neither is refused when the condition is read.
 */
export type DurableTaskOperand = { literal: ToolJson } | { ref: DurableTaskReference };

export type DurableTaskCondition =
  | { op: 'exists'; value: DurableTaskOperand }
  | { op: 'eq' | 'neq' | 'gt' | 'gte' | 'lt' | 'lte' | 'contains'; left: DurableTaskOperand; right: DurableTaskOperand }
  | { op: 'and' | 'or'; conditions: DurableTaskCondition[] }
  | { op: 'not'; condition: DurableTaskCondition };

/**
 * Serves both as the list that `oneOf` checks against and as the source of the type, so the two
 * cannot drift apart.
 */
const failurePolicies = ['fail_run', 'skip_dependents', 'continue'] as const;
export type DurableTaskFailurePolicy = (typeof failurePolicies)[number];

const outcomes = ['success', 'failure', 'terminal'] as const;
export type DurableTaskDependency = { itemId: string; outcome: (typeof outcomes)[number] };

export type DurableTaskItem = {
  id: string;
  title: string;
  /** Names the executor. */
  capability: string;
  /** `{ $ref: … }` stands in it for what another item has given. */
  input: ToolJson;
  /**
   * Items of the same spec, each at most once and never the item itself.
   */
  dependsOn: DurableTaskDependency[];
  condition?: DurableTaskCondition;
  failurePolicy: DurableTaskFailurePolicy;
  retry?: { maxAttempts: number; backoffMs: number };
  /** The share of the item in the progress of the whole; 1 when absent. */
  weight?: number;
};

/** What a task is to do. Stored with it and never changed. */
export type DurableTaskSpec = { schema: 'ambrel.durable-task.v1'; summary: string; items: DurableTaskItem[] };

/**
 * One letter or digit and up to 39 more characters, 40 in all, which matches the length given to
 * `foldedText`. Capitals are allowed but not folded: `A` and `a` are two different items.
 */
export const durableTaskItemIdPattern = /^[a-z0-9][a-z0-9_-]{0,39}$/i;
/**
 * Unlike item ids, capabilities have no capitals: `test.run` passes, `test.Run` does not.
 */
const capabilityPattern = /^[a-z][a-z0-9._-]{0,127}$/;

/** Gives a copy that holds the known members only, with white space folded. */
export function validateDurableTaskSpec(value: unknown): DurableTaskSpec {
  const schema = 'ambrel.durable-task.v1';
  if (!isRecord(value) || value.schema !== schema) invalid(`Durable Task schema must be ${schema}`);
  const summary = foldedText(value.summary, 'summary', 240);
  const { items } = value;
  if (!Array.isArray(items) || items.length < 1 || items.length > 100) {
    invalid('items must contain 1–100 task items');
  }
  const itemIds = items.map(readItemId);
  // Compares the folded ids, so `a` and ` a` clash. Lookups by id take the first match, so a
  // second item with the same id could never be reached.
  if (new Set(itemIds).size < itemIds.length) invalid('Task item IDs must be unique');
  // The cast in here holds because `readItemId` has already refused every entry that is not a
  // record.
  const spec: DurableTaskSpec = {
    schema,
    summary,
    items: itemIds.map((id, index) =>
      readItem(items[index] as Record<string, unknown>, { id, path: `items[${index}]`, itemIds }),
    ),
  };
  // Needs the checks of `readDependencies` first: with a missing dependency the walk would end in
  // the plain error of `requireDurableTaskItem`.
  refuseCycles(spec);
  return spec;
}

/**
 * Throws a plain `Error`, so a caller that handles `DurableTaskValidationError` does not mistake
 * an unknown id for a refused spec.
 */
export function requireDurableTaskItem(spec: DurableTaskSpec, itemId: string): DurableTaskItem {
  const item = spec.items.find(({ id }) => id === itemId);
  if (!item) throw new Error(`Durable Task item ${itemId} does not exist`);
  return item;
}

function readItemId(item: unknown, index: number): string {
  if (!isRecord(item)) invalid(`items[${index}] must be an object`);
  const id = foldedText(item.id, `items[${index}].id`, 40);
  if (!durableTaskItemIdPattern.test(id)) invalid(`Task item ID ${id} is invalid`);
  return id;
}

interface ItemPlace {
  id: string;
  path: string;
  /** The ids of all items of the spec. */
  itemIds: readonly string[];
}

/** The order of the checks decides which message a spec with several faults gets. */
function readItem(item: Record<string, unknown>, place: ItemPlace): DurableTaskItem {
  const { id, path } = place;
  const title = foldedText(item.title, `${path}.title`, 120);
  const capability = foldedText(item.capability, `${path}.capability`, 128);
  if (!capabilityPattern.test(capability)) invalid(`Task item ${id} capability is invalid`);
  const dependsOn = readDependencies(item.dependsOn, place);
  const failurePolicy = oneOf(failurePolicies, item.failurePolicy, `Task item ${id} failurePolicy is invalid`);
  const retry = item.retry === undefined ? undefined : readRetry(item.retry, id);
  // `Number` lets numeric strings through; fractions such as 0.5 are allowed.
  const weight = item.weight === undefined ? undefined : Number(item.weight);
  // Written as a negated range so that `NaN` is refused too: both comparisons are false for it,
  // and the negation makes that a fault.
  if (weight !== undefined && !(weight > 0 && weight <= 100)) invalid(`Task item ${id} weight is invalid`);
  const dependencyIds = new Set(dependsOn.map(({ itemId }) => itemId));
  // The callback is run for the references found in the input, and what it returns takes their
  // place in the copy.
  const input = copyDurableTaskJson(item.input, `${path}.input`, (reference, referencePath) =>
    readDurableTaskReference(reference, referencePath, dependencyIds),
  );
  const condition =
    item.condition === undefined
      ? undefined
      : readDurableTaskCondition(item.condition, `${path}.condition`, dependencyIds);
  // Optional members are left out when absent, not set to `undefined`, so no such keys appear in
  // the result.
  return {
    id,
    title,
    capability,
    input,
    dependsOn,
    ...(condition && { condition }),
    failurePolicy,
    ...(retry && { retry }),
    ...(weight !== undefined && { weight }),
  };
}

function readDependencies(value: unknown, { id, path, itemIds }: ItemPlace): DurableTaskDependency[] {
  if (!Array.isArray(value)) invalid(`Task item ${id} dependsOn must be an array`);
  const dependencies = value.map((dependency: unknown, index) => {
    if (!isRecord(dependency)) invalid(`Task item ${id} dependency ${index + 1} is invalid`);
    const itemId = foldedText(dependency.itemId, `${path}.dependsOn[${index}].itemId`, 40);
    if (!itemIds.includes(itemId)) invalid(`Task item ${id} depends on missing item ${itemId}`);
    if (itemId === id) invalid(`Task item ${id} must not depend on itself`);
    // Checked after the item id, so a self-dependency is reported before a wrong outcome.
    return { itemId, outcome: oneOf(outcomes, dependency.outcome, `Task item ${id} dependency outcome is invalid`) };
  });
  // Counts by item alone: two entries for the same item are refused even when their outcomes
  // differ.
  if (new Set(dependencies.map(({ itemId }) => itemId)).size < dependencies.length) {
    invalid(`Task item ${id} must not repeat a dependency`);
  }
  return dependencies;
}

function readRetry(value: unknown, id: string): { maxAttempts: number; backoffMs: number } {
  if (!isRecord(value)) invalid(`Task item ${id} retry is invalid`);
  // A missing member becomes `NaN`, which `isWholeNumber` refuses, so a retry must give both
  // numbers.
  const maxAttempts = Number(value.maxAttempts);
  const backoffMs = Number(value.backoffMs);
  if (!isWholeNumber(maxAttempts, 1, 10)) invalid(`Task item ${id} maxAttempts must be 1–10`);
  if (!isWholeNumber(backoffMs, 0, 3_600_000)) invalid(`Task item ${id} backoffMs is invalid`);
  return { maxAttempts, backoffMs };
}

/**
 * Walks depth first along the dependencies. With a → b → a, `visit` puts a and then b on the way
 * and meets a again, which is a cycle.
 */
function refuseCycles(spec: DurableTaskSpec): void {
  const onTheWay = new Set<string>();
  // Items whose dependencies have all been walked. When b and c both depend on d, the second
  // arrival at d stops here, so a shared dependency is no cycle and is not walked twice.
  const settled = new Set<string>();
  const visit = (itemId: string): void => {
    if (settled.has(itemId)) return;
    if (onTheWay.has(itemId)) invalid('Durable Task must not contain cyclic dependencies');
    onTheWay.add(itemId);
    for (const dependency of requireDurableTaskItem(spec, itemId).dependsOn) visit(dependency.itemId);
    onTheWay.delete(itemId);
    settled.add(itemId);
  };
  for (const item of spec.items) visit(item.id);
}

/**
 * Compares strictly, without folding: `Success` is not `success`.
 */
function oneOf<T extends string>(allowed: readonly T[], value: unknown, message: string): T {
  return allowed.find((candidate) => candidate === value) ?? invalid(message);
}

function isWholeNumber(value: number, min: number, max: number): boolean {
  return Number.isInteger(value) && value >= min && value <= max;
}

/**
 * The return type `never` lets the compiler narrow a value after a check, as with `isRecord`
 * above.
 */
function invalid(message: string): never {
  throw new DurableTaskValidationError(message);
}
