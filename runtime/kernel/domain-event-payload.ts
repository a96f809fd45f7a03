import { isPlainObject, setMember } from './plain-object.js';

/**
 * The payload as the outbox stores it, with the members of each record in the order of `keysIndicesFirst`. Stricter than
 * the canonical JSON of provider inputs, because consumers rely on what they read: a member without a value is refused,
 * not dropped, and so is a member that names a secret.
 */
export function serializeDomainEventPayload(payload: unknown): string {
  // Whole documents travel here. To write a sorted copy at once is much faster than to put its texts together.
  return JSON.stringify(sortedCopy(payload, { ancestors: new Set(), knownKeys: new Set() }));
}

interface Walk {
  ancestors: Set<object>;
  /** Keys that were found to name no secret: the thousands of records of a document share a few dozen. */
  knownKeys: Set<string>;
}

function sortedCopy(value: unknown, walk: Walk): unknown {
  switch (typeof value) {
    case 'string':
    case 'boolean':
      return value;
    case 'number':
      if (!Number.isFinite(value)) throw new Error('Domain Event payload must not contain non-finite numbers');
      return value;
    case 'object':
      return value === null ? null : copyStructure(value, walk);
    default:
      throw new Error(`Domain Event payload must not contain ${typeof value}`);
  }
}

function copyStructure(value: object, walk: Walk): object {
  const { ancestors } = walk;
  if (ancestors.has(value)) throw new Error('Domain Event payload must not contain cyclic references');
  ancestors.add(value);
  const copy = Array.isArray(value)
    ? Array.from(value, (element) => sortedCopy(element, walk))
    : copyObject(value, walk);
  ancestors.delete(value);
  return copy;
}

function copyObject(value: object, walk: Walk): object {
  if (!isPlainObject(value)) throw new Error('Domain Event payload may only contain plain JSON objects');
  const keys = Object.keys(value);
  for (const key of keys) {
    if (walk.knownKeys.has(key)) continue;
    refuseSensitiveKey(key);
    walk.knownKeys.add(key);
  }
  const copy: Record<string, unknown> = {};
  // JavaScript itself puts array indices first.
  for (const key of keys.sort()) setMember(copy, key, sortedCopy(value[key], walk));
  return copy;
}

const sensitiveKeys = new Set([
  'accesstoken',
  'apikey',
  'authorization',
  'cookie',
  'credential',
  'idtoken',
  'password',
  'refreshtoken',
  'secret',
  'token',
]);

/** `api_key`, `API-KEY` and `apiKey` are one name; `tokenCount` is another. */
function refuseSensitiveKey(key: string): void {
  if (sensitiveKeys.has(key.toLowerCase().replace(/[^a-z0-9]/g, ''))) {
    throw new Error(`Domain Event payload must not persist sensitive field: ${key}`);
  }
}
