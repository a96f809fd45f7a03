import { isPlainObject } from '../kernel/plain-object.js';
import { canonicalToolJson, sanitizePersistedText, type ToolJson } from '../kernel/tool-json.js';

/** Members that hold credentials or places of this machine, whatever their value. */
const refusedMembers = [
  'authorization|password|secret|credential|cookie|set-cookie|headers?|cwd',
  'api[_-]?key|(?:access|refresh|lease)[_-]?token',
  '(?:local|absolute)[_-]?path|(?:preview|signed)[_-]?url',
];
const refusedMember = new RegExp(`^(?:${refusedMembers.join('|')})$`, 'i');

/** The text under which a value may be stored. Refuses what `sanitizeToolJson` would change. */
export function persistableToolJson(label: string, value: unknown, maxBytes: number): string {
  const text = canonicalToolJson(value);
  if (Buffer.byteLength(text) > maxBytes) throw new Error(`${label} exceeds the ${maxBytes}-byte limit`);
  check(label, value as ToolJson, '$');
  return text;
}

function check(label: string, value: ToolJson, path: string): void {
  if (typeof value === 'string') {
    if (sanitizePersistedText(value) === value) return;
    throw new Error(
      `${label} contains credentials, a signed URL, or an absolute path that cannot be persisted at ${path}`,
    );
  }
  if (Array.isArray(value)) {
    for (const [index, element] of value.entries()) check(label, element, `${path}[${index}]`);
  } else if (value !== null && typeof value === 'object') {
    for (const [name, member] of Object.entries(value)) {
      if (refusedMember.test(name)) {
        throw new Error(`${label} contains a field that cannot be persisted at ${path}.${name}`);
      }
      check(label, member, `${path}.${name}`);
    }
  }
}

/**
 * The value without what may not be stored. Whatever has happened passes through this before it is written down: a card
 * whose title looks like a path is no reason to refuse the whole canvas.
 */
export function sanitizeToolJson(value: ToolJson): ToolJson {
  return withoutRefusedMembers(value, sanitizePersistedText);
}

/**
 * What a tool answers to the model: without the members that hold credentials by their name, but each text as it is. The
 * model may write back what it has read.
 */
export function toolAnswer(value: ToolJson): ToolJson {
  return withoutRefusedMembers(value, (text) => text);
}

function withoutRefusedMembers(value: ToolJson, textOf: (text: string) => string): ToolJson {
  if (typeof value === 'string') return textOf(value);
  if (Array.isArray(value)) return value.map((element) => withoutRefusedMembers(element, textOf));
  // What is no JSON is left for the check to find.
  if (value === null || typeof value !== 'object' || !isPlainObject(value)) return value;
  const kept = Object.entries(value).filter(([name]) => !refusedMember.test(name));
  return Object.fromEntries(kept.map(([name, member]) => [name, withoutRefusedMembers(member, textOf)]));
}
