import { parseJson } from '../values/parse-json.js';

/** Failures come in every shape, and reading one must never fail itself: getters, proxies and cycles may all throw. */

/** A record, a list or an error object. */
export function isObject(value: unknown): value is object {
  return typeof value === 'object' && value !== null;
}

export function memberOf(value: object, name: string): unknown {
  try {
    return (value as Record<string, unknown>)[name];
  } catch {
    return undefined;
  }
}

/** The record or list that a text is the JSON of. */
export function parseJsonText(value: unknown): object | undefined {
  if (typeof value !== 'string' || !/^\s*[{[]/.test(value) || isDeeplyNested(value)) return undefined;
  return parseJson(value.trim()) as object | undefined;
}

/** How deep JSON is searched: more levels than any failure has. */
const deepestJson = 1_000;

/** The parser takes seconds for millions of brackets that open one within the other, and no rule looks that deep. */
function isDeeplyNested(json: string): boolean {
  let depth = 0;
  let isInText = false;
  for (let index = 0; index < json.length && depth <= deepestJson; index += 1) {
    const character = json[index];
    if (character === '\\') index += 1;
    else if (character === '"') isInText = !isInText;
    else if (isInText) continue;
    else if (character === '{' || character === '[') depth += 1;
    else if (character === '}' || character === ']') depth -= 1;
  }
  return depth > deepestJson;
}

/** The lower-case text on which all text rules run. */
export function failureText(value: unknown): string {
  try {
    return textOf(value).toLowerCase();
  } catch {
    return '';
  }
}

function textOf(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value instanceof Error) return String(value.message);
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}
