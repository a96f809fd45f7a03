import { isPlainObject } from '../../kernel/plain-object.js';
import type { ToolJson } from '../../kernel/tool-json.js';
import { DurableTaskValidationError } from './durable-task-errors.js';

const maxDepth = 64;

/** Gives the copy that takes the place of an object with a `$ref`. */
export type ReadReference = (reference: unknown, path: string) => ToolJson;

/**
 * A deep copy of a value that must be JSON. `path` names it in messages. Only templates read references; in any other
 * value `$ref` is a member like others.
 */
export function copyDurableTaskJson(value: unknown, path: string, readReference?: ReadReference): ToolJson {
  const ancestors = new Set<object>();

  function copy(value: unknown, path: string): ToolJson {
    if (ancestors.size > maxDepth) refuse(path, 'JSON nesting is too deep');
    if (value === null || typeof value === 'string' || typeof value === 'boolean') return value;
    if (typeof value === 'number') return Number.isFinite(value) ? value : refuse(path, 'must be a finite number');
    if (typeof value !== 'object') refuse(path, 'must be valid JSON');
    if (ancestors.has(value)) refuse(path, 'must not contain circular references');
    ancestors.add(value);
    const result = Array.isArray(value) ? copyList(value, path) : copyObject(value, path);
    ancestors.delete(value);
    return result;
  }

  function copyList(list: readonly unknown[], path: string): ToolJson[] {
    // `from` visits holes too, which `map` would skip.
    return Array.from(list, (element, index) => copy(element, `${path}[${index}]`));
  }

  function copyObject(object: object, path: string): ToolJson {
    if (!isPlainObject(object)) refuse(path, 'must contain only JSON objects and arrays');
    if (readReference && Object.hasOwn(object, '$ref')) {
      if (Object.keys(object).length > 1) refuse(path, '$ref object must not contain other fields');
      return { $ref: readReference(object.$ref, `${path}.$ref`) };
    }
    return Object.fromEntries(Object.entries(object).map(([name, member]) => [name, copy(member, `${path}.${name}`)]));
  }

  return copy(value, path);
}

/** Folds white space, which also makes one line of several. */
export function foldedText(value: unknown, path: string, maxLength: number): string {
  if (typeof value !== 'string') refuse(path, 'must be a string');
  const text = value.replace(/\s+/g, ' ').trim();
  if (text === '' || text.length > maxLength) refuse(path, `length must be 1–${maxLength}`);
  return text;
}

export function refuse(path: string, problem: string): never {
  throw new DurableTaskValidationError(`${path} ${problem}`);
}
