import { canonicalizeProviderInput } from '../../../kernel/canonicalize-provider-input.js';
import { isPlainObject } from '../../../kernel/plain-object.js';
import type { ToolJson } from '../../../kernel/tool-json.js';
import { agentToolBatchJsonHash } from './durable-agent-context.js';

/** A tool call as the model has made it. */
export interface RawToolCall {
  /** The place of the call among those of the response, from 0. */
  ordinal: number;
  toolCallId: string;
  toolName: string;
  rawInput: ToolJson;
  /** The input as the tool takes it, once the tool has told. */
  normalizedInput?: ToolJson;
}

/** The one text for an input, whatever the order of its members. What JSON cannot hold is refused, never left out. */
export function canonicalToolBatchJson(value: unknown): string {
  assertInputJson(value, new Set());
  return canonicalizeProviderInput(value);
}

function assertInputJson(value: unknown, ancestors: Set<object>): void {
  if (value === null || typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value)) return;
  if (typeof value !== 'object') refuseValue();
  if (ancestors.has(value)) throw new Error('Tool input contains a circular reference');
  ancestors.add(value);
  for (const member of membersOf(value)) assertInputJson(member, ancestors);
  // The same object may come again on another path; that is no cycle.
  ancestors.delete(value);
}

/** An object may have members without a value, which are dropped; a list may have no such element. */
function membersOf(value: object): unknown[] {
  if (Array.isArray(value)) return Array.from(value);
  return isPlainObject(value) ? Object.values(value).filter((member) => member !== undefined) : refuseValue();
}

function refuseValue(): never {
  throw new Error('Tool input contains a non-JSON value');
}

/** Tells whether a batch that is stored already is this one, so it must never change for the same calls. */
export function agentToolBatchHash(calls: readonly Required<RawToolCall>[]): string {
  const identities = calls.map(({ ordinal, toolCallId, toolName, rawInput, normalizedInput }) => ({
    ordinal,
    toolCallId,
    toolName,
    rawInput,
    normalizedInput,
  }));
  return agentToolBatchJsonHash('ambrel.agent-tool-batch.v1', canonicalToolBatchJson(identities));
}
