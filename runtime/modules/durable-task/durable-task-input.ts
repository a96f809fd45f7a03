/*
 * Reads the outputs of a record's steps to fill in input templates and to decide conditions. Both
 * ways meet in `lookUp`, which answers undefined where a reference finds nothing. They part over
 * that answer: a template throws, because an input must be complete, while a condition goes on and
 * compares the missing value. The record is only read.
 */
import { isRecord } from '../../../shared/values/is-record.js';
import type { ToolJson } from '../../kernel/tool-json.js';
import { DurableTaskInputResolutionError } from './durable-task-errors.js';
import { copyDurableTaskJson } from './durable-task-json.js';
import type { DurableTaskRecord } from './durable-task-record.js';
import type { DurableTaskCondition, DurableTaskOperand, DurableTaskReference } from './durable-task-spec.js';

/** The item's input with the outputs of other items in the place of its references. */
export function resolveDurableTaskInput(record: DurableTaskRecord, template: ToolJson, path = 'input'): ToolJson {
  if (Array.isArray(template)) {
    return template.map((element, index) => resolveDurableTaskInput(record, element, `${path}[${index}]`));
  }
  if (!isRecord(template)) return template;
  const reference = referenceOf(template);
  if (!reference) {
    return Object.fromEntries(
      Object.entries(template).map(([name, member]) => [
        name,
        resolveDurableTaskInput(record, member, `${path}.${name}`),
      ]),
    );
  }
  // The found value replaces the whole object that held `$ref`, and null is put in like any other
  // value.
  const value = lookUp(record, reference);
  if (value === undefined) {
    throw new DurableTaskInputResolutionError(
      `${path} cannot resolve persisted output from task item ${reference.itemId}`,
    );
  }
  // Copied without a reference reader, so a `$ref` inside an output stays plain data and is not
  // resolved in turn.
  return copyDurableTaskJson(value, `${path} referenced value`);
}

function referenceOf(template: { [member: string]: ToolJson }): DurableTaskReference | undefined {
  const { $ref } = template;
  // An object with other members beside `$ref` is walked as ordinary data.
  return isRecord($ref) && Object.keys(template).length === 1 ? ($ref as DurableTaskReference) : undefined;
}

/** Gives nothing where there is no value; null is one. */
function lookUp(record: DurableTaskRecord, reference: DurableTaskReference): ToolJson | undefined {
  let value = record.steps[reference.itemId]?.output;
  for (const segment of reference.path ?? []) {
    // Numbers go only into lists and names only to own members. In `{ list: [{ name: 'first' }] }`
    // the path `list`, 0, `name` gives 'first'; after one miss the value stays undefined to the
    // end.
    if (typeof segment === 'number') value = Array.isArray(value) ? value[segment] : undefined;
    else value = isRecord(value) && Object.hasOwn(value, segment) ? value[segment] : undefined;
  }
  return value;
}

/** A missing value decides like any other; it never fails the evaluation. */
export function evaluateCondition(record: DurableTaskRecord, condition: DurableTaskCondition): boolean {
  const read = (operand: DurableTaskOperand) =>
    'ref' in operand ? lookUp(record, operand.ref) : (operand.literal as ToolJson | undefined);
  switch (condition.op) {
    case 'exists':
      return read(condition.value) !== undefined;
    case 'and':
      return condition.conditions.every((child) => evaluateCondition(record, child));
    case 'or':
      return condition.conditions.some((child) => evaluateCondition(record, child));
    case 'not':
      return !evaluateCondition(record, condition.condition);
    default:
      return compare(condition.op, read(condition.left), read(condition.right));
  }
}

type Comparison = Extract<DurableTaskCondition, { left: unknown }>['op'];

function compare(op: Comparison, left: ToolJson | undefined, right: ToolJson | undefined): boolean {
  switch (op) {
    case 'eq':
      // Two missing values are equal, but a missing value does not equal null.
      return isEqualJson(left, right);
    case 'neq':
      return !isEqualJson(left, right);
    case 'contains':
      if (typeof left === 'string') return typeof right === 'string' && left.includes(right);
      // Elements are compared in depth: `[[1], 2]` contains `[1]`.
      return Array.isArray(left) && left.some((element) => isEqualJson(element, right));
    default:
      // Nothing is converted, and a side that is no number makes all four operators false. So
      // `not` around `lt` is not the same as `gte`.
      return typeof left === 'number' && typeof right === 'number' && isOrdered(op, left, right);
  }
}

function isOrdered(op: 'gt' | 'gte' | 'lt' | 'lte', left: number, right: number): boolean {
  if (left === right) return op === 'gte' || op === 'lte';
  // Equal numbers are dealt with above. For `lte` with 1 and 2 both sides of `===` are false,
  // which gives true.
  return left > right === op.startsWith('gt');
}

/** The order of members does not count. */
function isEqualJson(left: ToolJson | undefined, right: ToolJson | undefined): boolean {
  if (Array.isArray(left)) {
    return (
      Array.isArray(right) &&
      left.length === right.length &&
      left.every((element, index) => isEqualJson(element, right[index]))
    );
  }
  if (!isRecord(left)) return left === right;
  const names = Object.keys(left);
  // Equal counts, with each name of the left found on the right, mean that the names are the same.
  return (
    isRecord(right) &&
    names.length === Object.keys(right).length &&
    names.every((name) => Object.hasOwn(right, name) && isEqualJson(left[name], right[name]))
  );
}
