/*
 * Turns an unknown value into a typed reference or condition tree, built afresh from the members
 * it knows, and refuses the first breach with the path where it was found. A condition is read
 * from the root down by `read`, whose operands end either in a JSON copy or in the reference
 * reader, so conditions too can look only at direct dependencies. The node count is shared by the
 * whole tree, while the level belongs to one branch.
 */
import { isRecord } from '../../../shared/values/is-record.js';
import { copyDurableTaskJson, foldedText, refuse } from './durable-task-json.js';
import type { DurableTaskCondition, DurableTaskOperand, DurableTaskReference } from './durable-task-spec.js';

/**
 * The root is level 0, so nine levels of nodes pass: eight nested `not` around an `exists` are
 * accepted, a ninth `not` is refused.
 */
const deepestLevel = 8;
const maxConditions = 64;

/** Checks a reference of an item that depends on `dependencyIds`. Other members of the value are dropped. */
export function readDurableTaskReference(
  value: unknown,
  path: string,
  dependencyIds: ReadonlySet<string>,
): DurableTaskReference {
  if (!isRecord(value)) refuse(path, 'must be a reference object');
  const itemId = foldedText(value.itemId, `${path}.itemId`, 40);
  if (!dependencyIds.has(itemId)) refuse(path, 'may reference only direct dependencies of the current item');
  // No path, or null, stands for the whole output.
  const segments = value.path ?? [];
  if (!Array.isArray(segments)) refuse(`${path}.path`, 'must be an array');
  for (const [index, segment] of segments.entries()) {
    if (!isPathSegment(segment)) refuse(`${path}.path[${index}]`, 'is not a valid path segment');
  }
  if (segments.length > 16) refuse(`${path}.path`, 'may contain at most 16 segments');
  // An empty path is left out, so it reads the same as none.
  return segments.length ? { itemId, path: [...segments] } : { itemId };
}

function isPathSegment(segment: unknown): segment is string | number {
  if (typeof segment === 'string') return segment.length >= 1 && segment.length <= 120;
  return Number.isInteger(segment) && (segment as number) >= 0;
}

export function readDurableTaskCondition(
  value: unknown,
  path: string,
  dependencyIds: ReadonlySet<string>,
): DurableTaskCondition {
  let count = 0;

  function read(value: unknown, path: string, level: number): DurableTaskCondition {
    if (level > deepestLevel) refuse(path, 'exceeds the condition depth limit');
    // Counted before the children are read, so the 65th node stops the walk however the tree is
    // shaped. Operands do not count.
    count += 1;
    if (count > maxConditions) refuse(path, 'has too many condition nodes');
    if (!isRecord(value) || typeof value.op !== 'string') refuse(path, 'is not a valid condition');
    const op = value.op as DurableTaskCondition['op'];
    switch (op) {
      case 'exists':
        return { op, value: readOperand(value.value, `${path}.value`) };
      case 'eq':
      case 'neq':
      case 'gt':
      case 'gte':
      case 'lt':
      case 'lte':
      case 'contains':
        return {
          op,
          left: readOperand(value.left, `${path}.left`),
          right: readOperand(value.right, `${path}.right`),
        };
      case 'and':
      case 'or': {
        const { conditions } = value;
        if (!Array.isArray(conditions) || conditions.length < 1 || conditions.length > 16) {
          refuse(`${path}.conditions`, 'must contain 1–16 conditions');
        }
        return {
          op,
          conditions: conditions.map((child, index) => read(child, `${path}.conditions[${index}]`, level + 1)),
        };
      }
      case 'not':
        return { op, condition: read(value.condition, `${path}.condition`, level + 1) };
      default:
        return refuse(`${path}.op`, 'is not an allowed condition operator');
    }
  }

  function readOperand(value: unknown, path: string): DurableTaskOperand {
    if (!isRecord(value)) refuse(path, 'must be a condition operand');
    const { literal, ref } = value;
    // Only undefined counts as absent: `{ literal: null }` is a valid operand, while both members
    // or neither are refused.
    if ((literal === undefined) === (ref === undefined)) refuse(path, 'must contain exactly one of literal or ref');
    return ref === undefined
      ? { literal: copyDurableTaskJson(literal, `${path}.literal`) }
      : { ref: readDurableTaskReference(ref, `${path}.ref`, dependencyIds) };
  }

  return read(value, path, 0);
}
