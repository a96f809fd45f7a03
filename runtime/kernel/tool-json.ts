import { sha256Hex } from '../../platform/sha256-hex.js';
import { isPlainObject } from './plain-object.js';

export { holdsBearerToken, redactRuntimeLocators, sanitizePersistedText } from './redact-persisted-text.js';

/** What tools take, answer and store. */
export type ToolJson = null | boolean | number | string | ToolJson[] | ToolJsonObject;
export type ToolJsonObject = { [member: string]: ToolJson };
/** An interface of another file as tool JSON: TypeScript accepts only type aliases for `ToolJsonObject`. */
export type JsonRecord<T> = { [K in keyof T]: T[K] };

const maxDepth = 64;
const maxMembers = 10_000;
const maxNameLength = 256;

/**
 * The one text for a value, members sorted by the code units of their names. Receipts and identities that are already
 * stored were computed over it. Written by hand, because a JavaScript object would put names like "10" first.
 */
export function canonicalToolJson(value: unknown): string {
  assertToolJson(value);
  return write(value);
}

function write(value: ToolJson): string {
  if (value === null || typeof value !== 'object') return JSON.stringify(value);
  if (Array.isArray(value)) return `[${value.map(write).join(',')}]`;
  const names = Object.keys(value).sort();
  return `{${names.map((name) => `${JSON.stringify(name)}:${write(value[name]!)}`).join(',')}}`;
}

export function assertToolJson(value: unknown): asserts value is ToolJson {
  check(value, [], new Set());
}

/** `path` is one list for the whole walk, put into words only for a message. */
function check(value: unknown, path: (string | number)[], ancestors: Set<object>): void {
  if (path.length > maxDepth) refuse(path, 'Tool JSON nesting is too deep');
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return;
  if (typeof value === 'number') {
    if (!Number.isFinite(value)) refuse(path, 'must be a finite number');
    return;
  }
  if (typeof value !== 'object') refuse(path, 'is not Tool JSON');
  if (ancestors.has(value)) refuse(path, 'contains a cyclic reference');
  ancestors.add(value);
  if (Array.isArray(value)) checkArray(value, path, ancestors);
  else checkObject(value, path, ancestors);
  ancestors.delete(value);
}

function checkArray(values: readonly unknown[], path: (string | number)[], ancestors: Set<object>): void {
  if (values.length > maxMembers) refuse(path, 'array is too large');
  // By index, so that holes are found.
  for (let index = 0; index < values.length; index += 1) {
    path.push(index);
    check(values[index], path, ancestors);
    path.pop();
  }
}

function checkObject(value: object, path: (string | number)[], ancestors: Set<object>): void {
  if (!isPlainObject(value)) refuse(path, 'must be a plain object');
  const names = Object.keys(value);
  if (names.length > maxMembers) refuse(path, 'object has too many fields');
  for (const name of names) {
    if (!name || name.length > maxNameLength) refuse(path, 'contains an invalid field name');
    path.push(name);
    check(value[name], path, ancestors);
    path.pop();
  }
}

function refuse(path: readonly (string | number)[], problem: string): never {
  const steps = path.map((step) => (typeof step === 'number' ? `[${step}]` : `.${step}`));
  throw new Error(`$${steps.join('')} ${problem}`);
}

/** The domain keeps equal values of different meaning apart. */
export function hashToolJson(domain: string, value: unknown): string {
  return sha256Hex(`${domain}\0${canonicalToolJson(value)}`);
}

/** An identity made of its parts, in their order. */
export function stableToolId(domain: string, parts: readonly ToolJson[]): string {
  return sha256Hex(`${domain}\0${JSON.stringify(parts)}`);
}

export function cloneToolJson<T>(value: T): T {
  return JSON.parse(JSON.stringify(value)) as T;
}
