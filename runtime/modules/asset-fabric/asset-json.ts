import { sha256Hex } from '../../../platform/sha256-hex.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { readStoredJson } from '../../infrastructure/sqlite/damaged-values.js';
import { isPlainObject } from '../../kernel/plain-object.js';

const maxDepth = 20;
const maxMembers = 2_000;
const maxKeyLength = 128;
const maxBytes = 256 * 1024;

/** The one text for whatever the catalog hashes or stores as JSON. Members without a value are dropped. */
export function canonicalJson(value: unknown): string {
  assertBoundedJson(value, 0);
  const text = sortedJson(value, plainJsonOnly);
  if (Buffer.byteLength(text) > maxBytes) throw new Error('Asset metadata exceeds the size limit');
  return text;
}

const plainJsonOnly = 'Asset metadata must be plain JSON';

function assertBoundedJson(value: unknown, depth: number): void {
  if (depth > maxDepth) throw new Error('Asset metadata nesting is too deep');
  if (typeof value === 'number' && !Number.isFinite(value)) {
    throw new Error('Asset metadata contains a non-finite number');
  }
  if (typeof value !== 'object' || value === null) return;
  if (Array.isArray(value)) {
    if (value.length > maxMembers) throw new Error('Asset metadata array is too large');
    for (const element of value) assertBoundedJson(element, depth + 1);
    return;
  }
  const members = Object.entries(value);
  if (members.length > maxMembers) throw new Error('Asset metadata has too many fields');
  for (const [key, member] of members) {
    if (!key || key.length > maxKeyLength) throw new Error('Asset metadata key is invalid');
    if (member !== undefined) assertBoundedJson(member, depth + 1);
  }
}

/**
 * JSON with its members sorted by the UTF-16 code units of their keys; `refusal` is the message for anything else than
 * JSON. Written by hand, because a JavaScript object would put keys like "10" first.
 */
export function sortedJson(value: unknown, refusal: string): string {
  if (value === null || typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean') {
    return JSON.stringify(value);
  }
  // `from` visits holes too, which `map` would skip.
  if (Array.isArray(value)) return `[${Array.from(value, (element) => sortedJson(element, refusal)).join(',')}]`;
  if (typeof value !== 'object' || !isPlainObject(value)) throw new Error(refusal);
  let members = '';
  for (const key of Object.keys(value).sort()) {
    const member = value[key];
    if (member !== undefined) members += `${members && ','}${JSON.stringify(key)}:${sortedJson(member, refusal)}`;
  }
  return `{${members}}`;
}

/** What is known of a version besides its columns. Nothing where that is damaged: the material is listed without it. */
export function storedMetadata({
  id,
  metadata_json,
}: {
  id: string;
  metadata_json: string | null;
}): Record<string, unknown> | undefined {
  const value = readStoredJson(metadata_json, { table: 'asset_fabric_versions', column: 'metadata_json', id });
  return isRecord(value) ? value : undefined;
}

/** A digest whose tag keeps equal values of different meaning apart. */
export function sha256(tag: string, value: string): string {
  return sha256Hex(`${tag}\0${value}`);
}

/** The identity that follows from its parts, in their order. Stored ones were made this way: never change it. */
export function stableId(domain: string, ...parts: string[]): string {
  return `${domain}.${shortDigest(`ambrel.asset-fabric.${domain}.v1`, JSON.stringify(parts))}`;
}

export function shortDigest(tag: string, value: string): string {
  return sha256(tag, value).slice(0, 32);
}
