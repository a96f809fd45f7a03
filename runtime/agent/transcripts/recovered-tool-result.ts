import type { AgentToolResult, TextContent, ToolResultMessage } from '../../../packages/agent-loop/index.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { readStoredFailure, toldFailure } from '../../modules/durable-task/durable-task-errors.js';
import { equivalentLegacyNormalizedPiToolResult } from './legacy-asset-version-aliases.js';

/** What came of a tool call whose result the transcript may lack. */
export interface InterruptedToolResult {
  sessionId: string;
  /** The run that the log names. */
  runId?: string;
  toolCallId: string;
  /** The name under which the transcript knows the tool. */
  toolName: string;
  toolInput?: unknown;
  /** A text, any JSON value, or what the tool itself has answered. */
  result: unknown;
  isError: boolean;
  /** Tells the model of the result also when the transcript has lost the call. */
  repairBranch?: boolean;
}

/** The result as the loop would have written it. */
export function toolResultOf({ toolCallId, toolName, result, isError }: InterruptedToolResult): ToolResultMessage {
  const { content, details } = isToolAnswer(result) ? result : answerOf(result, isError);
  return { role: 'toolResult', toolCallId, toolName, content, details, isError, timestamp: Date.now() };
}

function answerOf(result: unknown, isError: boolean): AgentToolResult {
  if (!isError || typeof result !== 'string') return { content: [textPart(result)], details: result };
  const failure = readStoredFailure(result);
  return { content: [textPart(toldFailure(failure))], details: failure.reason ?? result };
}

/** Tools answer a text for the model and, in `details`, the value that it was made of. */
export function resultValue(result: unknown): unknown {
  return isRecord(result) && Array.isArray(result.content) && 'details' in result ? result.details : result;
}

/** How a result of the transcript agrees with the recovered one, if it does. */
export function agreement(
  stored: ToolResultMessage,
  { toolName, result, isError }: InterruptedToolResult,
): 'same' | 'legacy' | undefined {
  if (stored.toolName !== toolName || stored.isError !== isError) return undefined;
  // The same failure reads differently in the loop and in the database.
  if (isError) return 'same';
  const value = resultValue(result);
  const isSame =
    [value, result].some((form) => isSameJson(stored.content, [textPart(form)]) || isSameJson(stored.details, form)) ||
    (isToolAnswer(result) && isSameContent(stored.content, result.content)) ||
    isBeginningOf(value, stored.details);
  if (isSame) return 'same';
  const isLegacy = [result, { details: value }].some((form) => equivalentLegacyNormalizedPiToolResult(stored, form));
  return isLegacy ? 'legacy' : undefined;
}

function isToolAnswer(result: unknown): result is AgentToolResult {
  const parts = isRecord(result) && Array.isArray(result.content) ? result.content : [];
  return parts.length > 0 && parts.every((part) => isRecord(part) && (part.type === 'text' || part.type === 'image'));
}

/** A card is recorded as soon as it is made. The model has also heard what became of its copy in the project. */
function isBeginningOf(recovered: unknown, stored: unknown): boolean {
  if (!isRecord(recovered) || !isRecord(stored)) return false;
  const members = Object.entries(recovered);
  return members.length > 0 && members.every(([name, value]) => isSameJson(stored[name], value));
}

/** Images are only in the transcript: elsewhere a note stands in their place. */
function isSameContent(stored: AgentToolResult['content'], recovered: AgentToolResult['content']): boolean {
  return (
    stored.length === recovered.length &&
    stored.every((part, index) => part.type === 'image' || isSameJson(part, recovered[index]))
  );
}

function isSameJson(stored: unknown, recovered: unknown): boolean {
  return stored !== undefined && JSON.stringify(stored) === JSON.stringify(recovered);
}

function textPart(value: unknown): TextContent {
  return { type: 'text', text: typeof value === 'string' ? value : (JSON.stringify(value) ?? 'null') };
}
