import { sha256Hex } from '../../../../platform/sha256-hex.js';
import { isRecord } from '../../../../shared/values/is-record.js';
import { canonicalizeProviderInput } from '../../../kernel/canonicalize-provider-input.js';
import type { ToolJson } from '../../../kernel/tool-json.js';

/** What a tool call came to, in the one form in which the model and recovery read it. */
export type DurableTaskToolOutcome = { type: 'json'; value: ToolJson } | { type: 'error-text'; value: string };

export interface DurableToolCallPart {
  type: 'tool-call';
  toolCallId: string;
  /** The name by which the model knows the tool. */
  toolName: string;
  input: unknown;
}

export type DurableAgentPart =
  | DurableToolCallPart
  /** The output is a `DurableTaskToolOutcome`, `{ error: { value } }`, or the result of an approved tool as it came. */
  | { type: 'tool-result'; toolCallId: string; toolName: string; output: object }
  | { type: 'tool-approval-request'; approvalId: string; toolCall: DurableToolCallPart }
  | { type: 'tool-approval-response'; approvalId: string; approved: boolean; reason?: string }
  | { type: 'text'; text: string };

export type DurableAgentMessage =
  | { role: 'system'; content: string }
  | { role: 'user' | 'assistant'; content: string | DurableAgentPart[] }
  | { role: 'tool'; content: DurableAgentPart[] };

/**
 * What a run has done so far. It only ever grows, so that a run that goes on after a restart knows every call that has
 * a result and never makes it again.
 */
export interface DurableAgentContext {
  messages: DurableAgentMessage[];
  /** Other members are kept as they are. */
  [member: string]: unknown;
}

export interface CheckpointToolCall {
  toolCallId: string;
  toolName: string;
  input: unknown;
  /** The text by which inputs are compared. */
  readonly canonicalInput: string;
}

export interface CheckpointToolResult {
  toolCallId: string;
  toolName: string;
  output: object;
  readonly canonicalOutput: string;
}

/** The calls and results of a context by tool call id, in order of appearance. */
export interface CheckpointToolScan {
  calls: Map<string, CheckpointToolCall>;
  results: Map<string, CheckpointToolResult>;
  /** The calls without a result. */
  unresolved: CheckpointToolCall[];
}

/** Checks the messages, not their parts. */
export function parseDurableAgentContext(contextJson: string | null | undefined): DurableAgentContext {
  if (typeof contextJson !== 'string') refuseCheckpoint('context is missing');
  const context = parseJson(contextJson);
  if (!isRecord(context)) refuseCheckpoint('context format is invalid');
  if (!Array.isArray(context.messages)) refuseCheckpoint('messages are missing');
  for (const message of context.messages) checkMessage(message);
  return context as DurableAgentContext;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    refuseCheckpoint('context JSON is corrupted');
  }
}

/** The forms in which messages of each role may carry their content. */
const contentForms = new Map<unknown, { text: boolean; parts: boolean }>([
  ['system', { text: true, parts: false }],
  ['user', { text: true, parts: true }],
  ['assistant', { text: true, parts: true }],
  ['tool', { text: false, parts: true }],
] satisfies [DurableAgentMessage['role'], object][]);

function checkMessage(message: unknown): void {
  if (!isRecord(message)) refuseCheckpoint('message format is invalid');
  const forms = contentForms.get(message.role) ?? refuseCheckpoint('message role is invalid');
  if (!Object.hasOwn(message, 'content')) refuseCheckpoint('message content is missing');
  const { content } = message;
  const isAllowed = (forms.text && typeof content === 'string') || (forms.parts && Array.isArray(content));
  if (!isAllowed) refuseCheckpoint('message content format is invalid');
}

/** Finds the tool calls and their results, and refuses what could lose or confuse one. Other parts pass. */
export function scanCheckpointToolMessages(messages: readonly DurableAgentMessage[]): CheckpointToolScan {
  const calls: CheckpointToolScan['calls'] = new Map();
  const results: CheckpointToolScan['results'] = new Map();
  for (const { role, content } of messages) {
    if (!Array.isArray(content)) continue;
    // A stored list may hold anything.
    for (const part of content as unknown[]) {
      if (!isRecord(part)) continue;
      if (part.type === 'tool-error') refuseCheckpoint('does not accept raw tool-error parts');
      if (part.type === 'tool-call') addCall(calls, role, part);
      if (part.type === 'tool-result') addResult(results, role, part);
    }
  }
  // After all messages, because a result may stand before its call.
  for (const { toolCallId, toolName } of results.values()) {
    const call = calls.get(toolCallId);
    if (!call) refuseCheckpoint(`contains an orphaned tool-result: ${toolCallId}`);
    if (call.toolName !== toolName) refuseCheckpoint(`Tool name does not match: ${toolCallId}`);
  }
  return { calls, results, unresolved: [...calls.values()].filter(({ toolCallId }) => !results.has(toolCallId)) };
}

function addCall(calls: CheckpointToolScan['calls'], role: string, part: Record<string, unknown>): void {
  if (role !== 'assistant') refuseCheckpoint('tool-call message role is invalid');
  const { toolCallId, toolName, input } = part;
  if (!isFilledText(toolCallId) || !isFilledText(toolName)) refuseCheckpoint('tool-call format is invalid');
  if (calls.has(toolCallId)) refuseCheckpoint(`toolCallId is duplicated: ${toolCallId}`);
  const problem = `tool-call input is invalid: ${toolCallId}`;
  if (input === undefined) refuseCheckpoint(problem);
  calls.set(toolCallId, {
    toolCallId,
    toolName,
    input,
    // Made only when it is asked for: for all calls of a long run that would take most of a second, and few are
    // compared.
    get canonicalInput() {
      return canonicalCheckpointJson(input, problem);
    },
  });
}

function addResult(results: CheckpointToolScan['results'], role: string, part: Record<string, unknown>): void {
  if (role !== 'tool' && role !== 'assistant') refuseCheckpoint('tool-result message role is invalid');
  const { toolCallId, toolName, output } = part;
  if (!isFilledText(toolCallId) || !isFilledText(toolName) || !isRecord(output)) {
    refuseCheckpoint('tool-result format is invalid');
  }
  if (results.has(toolCallId)) refuseCheckpoint(`tool-result is duplicated: ${toolCallId}`);
  results.set(toolCallId, {
    toolCallId,
    toolName,
    output,
    get canonicalOutput() {
      return canonicalCheckpointJson(output, `tool-result output is invalid: ${toolCallId}`);
    },
  });
}

/**
 * The first call or result of the stored context that the next one lacks or tells differently. Whoever replaces a
 * context must refuse then.
 */
export function findRewrittenToolMessage(
  stored: CheckpointToolScan,
  next: CheckpointToolScan,
): { kind: 'call' | 'result'; toolCallId: string } | undefined {
  for (const [toolCallId, call] of stored.calls) {
    const kept = next.calls.get(toolCallId);
    const isKept =
      kept?.toolName === call.toolName &&
      (isSameText(kept.input, call.input) || kept.canonicalInput === call.canonicalInput);
    if (!isKept) return { kind: 'call', toolCallId };
  }
  for (const [toolCallId, result] of stored.results) {
    const kept = next.results.get(toolCallId);
    const isKept =
      kept?.toolName === result.toolName &&
      (isSameText(kept.output, result.output) || kept.canonicalOutput === result.canonicalOutput);
    if (!isKept) return { kind: 'result', toolCallId };
  }
  return undefined;
}

/** True for almost all that was kept, and much faster than comparing canonical texts. */
function isSameText(one: unknown, other: unknown): boolean {
  return JSON.stringify(one) === JSON.stringify(other);
}

/** What a replacement of the stored context must keep. Nothing for a text from before there were checkpoints. */
export function scanStoredAgentContext(contextJson: string | null): CheckpointToolScan | undefined {
  let context: DurableAgentContext;
  try {
    context = parseDurableAgentContext(contextJson);
  } catch {
    return undefined;
  }
  return scanCheckpointToolMessages(context.messages);
}

/** The message that settles a call. */
export function toolResultMessage(
  { toolCallId, toolName }: Pick<CheckpointToolCall, 'toolCallId' | 'toolName'>,
  output: object,
): DurableAgentMessage {
  return { role: 'tool', content: [{ type: 'tool-result', toolCallId, toolName, output }] };
}

export function assertDurableTaskCheckpointIdentity(toolCallId: string, toolName: string): void {
  const isValidId = toolCallId !== '' && toolCallId === toolCallId.trim() && toolCallId.length <= 256;
  if (!isValidId || !/^[a-z][a-z0-9._-]{0,127}$/.test(toolName)) refuseCheckpoint('Tool identity is invalid');
}

/** A copy with just the members of an outcome, its value as canonical JSON would give it back. */
export function normalizeDurableTaskToolOutcome(output: unknown): DurableTaskToolOutcome {
  const { type, value } = isRecord(output) ? output : {};
  if (type === 'error-text') {
    return typeof value === 'string' ? { type, value } : refuseCheckpoint('error-text output is invalid');
  }
  if (type === 'json') return { type, value: JSON.parse(canonicalCheckpointJson(value, 'JSON output is invalid')) };
  refuseCheckpoint('output type is invalid');
}

/** The domain keeps equal texts of different meaning apart. */
export function agentToolBatchJsonHash(domain: string, canonicalJson: string): string {
  return sha256Hex(`${domain}\0${canonicalJson}`);
}

export function canonicalCheckpointJson(value: unknown, problem: string): string {
  try {
    return canonicalizeProviderInput(value);
  } catch {
    refuseCheckpoint(problem);
  }
}

function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

export function refuseCheckpoint(problem: string): never {
  throw new Error(`Durable Task Scheduler checkpoint ${problem}`);
}
