import { isRecord } from '../../../shared/values/is-record.js';
import { DomainError } from '../../kernel/domain-error.js';
import { normalizeAgentToolBatchError } from '../../kernel/normalize-agent-tool-batch-error.js';
import {
  canonicalToolBatchJson,
  type RawToolCall,
} from '../../modules/agent-execution/domain/agent-tool-batch-hash.js';

/*
 * What becomes of the tool calls of one response. Calls side by side could not be taken up again after a crash, so just
 * one call of a turn is made; the model sees its result and decides anew. Only looking at the canvas and then arranging
 * it may run as one ordered batch.
 */

/** A turn that the user can read: what the model says, and which tools it calls for it. */
export interface VisibleToolTurn {
  text: string;
  toolCalls: { toolCallId: string; toolName: string }[];
}

/** The tools in the order in which they run. */
const orderedBatchTools = ['vevavi_inspect', 'vevavi_auto_layout'];

/** The rank of each tool. Of several calls, the one with the lowest number is made: looking comes before changing. */
const serialPriorities: ReadonlyMap<string, number> = new Map([
  ['vevavi_inspect', 10],
  ['asset_catalog_search', 10],
  ['artifact_library_inspect', 10],
  ['asset_version_inspect', 20],
  ['asset_members_list', 20],
  ['asset_metadata_inspect', 20],
  ['artifact_versions_inspect', 20],
  ['vevavi_history_inspect', 20],
  ['vevavi_list_fragments', 20],
]);
const otherPriority = 100;

const maximumInputLength = 256 * 1024;

/** A failure whose text is the message alone, because the model receives just that. */
export class ModelVisibleToolOutcomeError extends Error {
  override toString(): string {
    return this.message;
  }
}

export class UnsafeParallelVevaviToolBatchError extends Error {
  override readonly name = 'UnsafeParallelVevaviToolBatchError';
  readonly toolCallIds: readonly string[];

  constructor(toolCallIds: readonly string[]) {
    super('This Tool combination cannot yet execute in a safely persisted sequence; no Tools were run');
    this.toolCallIds = [...toolCallIds];
  }
}

/** One call that cannot be kept fails them all: the others may depend on it. */
export function readRawToolCalls(content: unknown): RawToolCall[] {
  return partsOf(content).filter(isToolCall).map(readToolCall);
}

function readToolCall({ toolCallId, toolName, input, providerExecuted }: ToolCallPart, ordinal: number): RawToolCall {
  if (!isName(toolCallId, 240) || !isName(toolName, 120) || providerExecuted) {
    throw new Error('Tool batch contains a Tool Call that cannot be persisted');
  }
  return { ordinal, toolCallId, toolName, rawInput: JSON.parse(canonicalToolBatchJson(readInput(input))) };
}

function readInput(input: unknown): unknown {
  if (isRecord(input)) return input;
  if (typeof input !== 'string' || input.length > maximumInputLength) {
    throw new Error('Tool input JSON is invalid or too large');
  }
  try {
    return JSON.parse(input);
  } catch (cause) {
    throw new Error('Tool input is not valid JSON', { cause });
  }
}

/** The calls in the order in which they run, if they are the one batch that may. */
export function sequenceVevaviToolBatch(calls: readonly RawToolCall[]): RawToolCall[] | undefined {
  if (calls.length !== orderedBatchTools.length) return undefined;
  const ordered = orderedBatchTools.flatMap((tool) => calls.find(({ toolName }) => toolName === tool) ?? []);
  if (ordered.length !== calls.length) return undefined;
  return ordered.map((call, ordinal) => ({ ...call, ordinal }));
}

/** Leaves one call at most. */
export function serializeToolTurn(calls: readonly RawToolCall[]): RawToolCall[] {
  if (calls.length < 2) return [...calls];
  const ids = idsOf(calls);
  if (new Set(ids).size < ids.length) throw new UnsafeParallelVevaviToolBatchError(ids);
  const priority = ({ toolName }: RawToolCall) => serialPriorities.get(toolName) ?? otherPriority;
  return [...calls].sort((one, other) => priority(one) - priority(other) || one.ordinal - other.ordinal).slice(0, 1);
}

/** The response as if the model had made just these calls, in this order. Everything else keeps its place. */
export function rewriteToolTurn(content: unknown, calls: readonly RawToolCall[]): unknown[] {
  const parts = partsOf(content);
  const chosen = idsOf(calls).map((id) => {
    const part = parts.find((part) => isToolCall(part) && part.toolCallId === id);
    if (!part) throw new Error('Tool turn rewrite is missing the model Tool Call');
    return part;
  });
  // Each place of a call takes the next chosen one, and goes when none is left.
  return parts.flatMap((part) => (isToolCall(part) ? chosen.splice(0, 1) : [part]));
}

/** Nothing for a turn without words or without calls. */
export function visibleToolTurn(content: unknown): VisibleToolTurn | undefined {
  const texts = partsOf(content).flatMap((part) => (isRecord(part) && part.type === 'text' ? [part.text] : []));
  const text = texts.join('\n').trim();
  const toolCalls = readRawToolCalls(content).map(({ toolCallId, toolName }) => ({ toolCallId, toolName }));
  return text && toolCalls.length > 0 ? { text, toolCalls } : undefined;
}

/** The calls in the order in which they run; none when the response is no ordered batch. */
export function orderedVevaviToolBatchCallIds(content: unknown): string[] {
  return idsOf(sequenceVevaviToolBatch(readRawToolCalls(content)) ?? []);
}

/** All calls of a response whose calls must not run together. */
export function unsafeParallelVevaviToolCallIds(content: unknown): string[] {
  const calls = readRawToolCalls(content);
  return calls.length < 2 || sequenceVevaviToolBatch(calls) ? [] : idsOf(calls);
}

export function rejectUnsafeParallelVevaviToolCalls(content: unknown): void {
  const ids = unsafeParallelVevaviToolCallIds(content);
  if (ids.length > 0) throw new UnsafeParallelVevaviToolBatchError(ids);
}

/** What is stored of a failed call. */
export function toolBatchFailure(error: unknown): ModelVisibleToolOutcomeError {
  const text = wordedOutcome(error) ?? normalizeAgentToolBatchError(messageOf(error));
  return new ModelVisibleToolOutcomeError(text);
}

/** What a failed tool tells the model. A failure that has no words for the model stays what it is. */
export function modelVisibleToolFailure(error: unknown): unknown {
  const text = wordedOutcome(error);
  return text === undefined ? error : new ModelVisibleToolOutcomeError(text, { cause: error });
}

/** The words of a failure that is meant to be read by the model. */
function wordedOutcome(error: unknown): string | undefined {
  if (error instanceof DomainError) {
    const { code, details: values, message } = error;
    return JSON.stringify({ runtimeError: { code, values }, diagnostic: normalizeAgentToolBatchError(message) });
  }
  if (!isRecord(error) || typeof error.outcomeText !== 'string') return undefined;
  return normalizeAgentToolBatchError(error.outcomeText);
}

function messageOf(error: unknown): string {
  return isRecord(error) && typeof error.message === 'string' ? error.message : String(error);
}

interface ToolCallPart extends Record<string, unknown> {
  type: 'tool-call';
}

function partsOf(content: unknown): readonly unknown[] {
  return Array.isArray(content) ? content : [];
}

function isToolCall(part: unknown): part is ToolCallPart {
  return isRecord(part) && part.type === 'tool-call';
}

function isName(value: unknown, maximumLength: number): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= maximumLength;
}

function idsOf(calls: readonly RawToolCall[]): string[] {
  return calls.map(({ toolCallId }) => toolCallId);
}
