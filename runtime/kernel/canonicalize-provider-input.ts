import { isPlainObject, keysIndicesFirst } from './plain-object.js';

/**
 * The one text for a JSON value, whatever the order of its members. Input hashes and idempotency keys that are already
 * stored were computed over it: never change what it writes.
 */
export function canonicalizeProviderInput(value: unknown): string {
  const text = write(value, new Set());
  if (text === undefined) throw new Error('Provider input must not be empty');
  return text;
}

/** Gives nothing for a missing value: as a member it is dropped, as an element it becomes null. */
function write(value: unknown, ancestors: Set<object>): string | undefined {
  switch (typeof value) {
    case 'undefined':
      return undefined;
    case 'string':
    case 'boolean':
      return JSON.stringify(value);
    case 'number':
      if (!Number.isFinite(value)) throw new Error('Provider input must not contain non-finite numbers');
      return JSON.stringify(value);
    case 'object':
      return value === null ? 'null' : writeStructure(value, ancestors);
    default:
      throw new Error(`Provider input contains unsupported type ${typeof value}`);
  }
}

function writeStructure(value: object, ancestors: Set<object>): string {
  if (ancestors.has(value)) throw new Error('Provider input must not contain cyclic references');
  ancestors.add(value);
  const text = Array.isArray(value) ? writeArray(value, ancestors) : writeObject(value, ancestors);
  // The same object may come again on another path; that is no cycle.
  ancestors.delete(value);
  return text;
}

function writeArray(values: readonly unknown[], ancestors: Set<object>): string {
  // `from` visits holes too, which `map` would skip.
  return `[${Array.from(values, (element) => write(element, ancestors) ?? 'null').join(',')}]`;
}

function writeObject(value: object, ancestors: Set<object>): string {
  if (!isPlainObject(value)) throw new Error('Provider input may only contain plain JSON objects');
  const members: string[] = [];
  for (const key of keysIndicesFirst(value)) {
    const member = write(value[key], ancestors);
    if (member !== undefined) members.push(`${JSON.stringify(key)}:${member}`);
  }
  return `{${members.join(',')}}`;
}
