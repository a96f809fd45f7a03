import { isRecord } from './is-record.js';

/** The objects that the value lists under the member. Whatever else stands there is left out. */
export function recordsOf(value: unknown, member: string): Record<string, unknown>[] {
  const list = isRecord(value) ? value[member] : undefined;
  return Array.isArray(list) ? list.filter(isRecord) : [];
}
