import { isPlainObject, keysIndicesFirst } from './plain-object.js';

/**
 * The payload as the outbox stores it. Stricter than the canonical JSON of provider inputs, because consumers rely on
 * what they read: a member without a value is refused, not dropped, and so is a member that names a secret.
 */
export function serializeDomainEventPayload(payload: unknown): string {
  return write(payload, new Set());
}

function write(value: unknown, ancestors: Set<object>): string {
  switch (typeof value) {
    case 'string':
    case 'boolean':
      return JSON.stringify(value);
    case 'number':
      if (!Number.isFinite(value)) throw new Error('Domain Event payload must not contain non-finite numbers');
      return JSON.stringify(value);
    case 'object':
      return value === null ? 'null' : writeStructure(value, ancestors);
    default:
      throw new Error(`Domain Event payload must not contain ${typeof value}`);
  }
}

function writeStructure(value: object, ancestors: Set<object>): string {
  if (ancestors.has(value)) throw new Error('Domain Event payload must not contain cyclic references');
  ancestors.add(value);
  const text = Array.isArray(value)
    ? `[${Array.from(value, (element) => write(element, ancestors)).join(',')}]`
    : writeObject(value, ancestors);
  ancestors.delete(value);
  return text;
}

function writeObject(value: object, ancestors: Set<object>): string {
  if (!isPlainObject(value)) throw new Error('Domain Event payload may only contain plain JSON objects');
  for (const key of Object.keys(value)) refuseSensitiveKey(key);
  const members = keysIndicesFirst(value).map((key) => `${JSON.stringify(key)}:${write(value[key], ancestors)}`);
  return `{${members.join(',')}}`;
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
