/*
 * Turns a raw inspect request into a durable task with a single item. Options are checked and
 * completed before the spec is built, so invalid ones throw and leave no spec behind. The task id
 * depends on the agent run and the tool call, not on the options. The adapter shares the
 * normalizer, which keeps stored and live input under the same rules.
 */
import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
} from '../../shared/copy/persisted-conversation-copy.js';
import { stableToolId } from '../kernel/tool-json.js';
import type { DurableTaskSpec } from '../modules/durable-task/durable-task-spec.js';
import { BoundToolDurableTaskExecutionError } from '../tool-runtime/bound-tool.js';
import { objectInput, singleItemDurableTaskSpec } from './adapter-shape.js';

export const VEVAVI_INSPECT_CAPABILITY = 'vevavi.inspect';
export const VEVAVI_INSPECT_ITEM_ID = 'inspect';

/** Which page of the canvas the agent wants to see. */
export type VevaviInspectInput = {
  cursor: number;
  limit: number;
  /** True when the files of each card are wanted, too. */
  includeItems: boolean;
  query?: string;
  nodeIds?: string[];
};

/** Members that it does not know are dropped: models like to add some. */
export function normalizeVevaviInspectOptions(options?: unknown): VevaviInspectInput {
  // Undefined alone stands for no options; null goes on to objectInput and is refused.
  const given = options === undefined ? {} : objectInput(options, 'vevavi.inspect input');
  // The ?? operator replaces null and undefined but keeps 0 and false. A limit of 0 is therefore
  // not turned into 40; it reaches the range check and throws.
  const cursor = given.cursor ?? 0;
  const limit = given.limit ?? 40;
  const includeItems = given.includeItems ?? false;
  const { query, nodeIds } = given;
  if (!isWholeNumber(cursor, 0)) throw new Error('vevavi.inspect cursor is invalid');
  if (!isWholeNumber(limit, 1, 100)) throw new Error('vevavi.inspect limit must be 1–100');
  if (typeof includeItems !== 'boolean') throw new Error('vevavi.inspect includeItems must be a boolean');
  if (query !== undefined && !isQuery(query)) throw new Error('vevavi.inspect query is invalid');
  if (nodeIds !== undefined && !isNodeIds(nodeIds)) throw new Error('vevavi.inspect nodeIds is invalid');
  // Optional members are added just when given, so none is present with the value undefined.
  // Copying nodeIds keeps later changes to the caller's array out of the options.
  return {
    cursor,
    limit,
    includeItems,
    ...(query !== undefined && { query }),
    ...(nodeIds !== undefined && { nodeIds: [...nodeIds] }),
  };
}

/**
 * Number.isInteger is false for anything but a number, so the comparisons can rely on the casts.
 * 1.5, NaN and Infinity fail here too.
 */
function isWholeNumber(value: unknown, min: number, max = Number.MAX_SAFE_INTEGER): value is number {
  return Number.isInteger(value) && (value as number) >= min && (value as number) <= max;
}

function isQuery(value: unknown): value is string {
  // The length counts UTF-16 units, so an emoji can use up two of the 120.
  return typeof value === 'string' && value.length <= 120;
}

function isNodeIds(value: unknown): value is string[] {
  return Array.isArray(value) && value.length <= 100 && value.every((id) => typeof id === 'string' && id !== '');
}

/** The id of the task, the same for the same call, so that one which a restart has interrupted finds it. */
export function vevaviInspectDurableTaskId(agentRunId: string, toolCallId: string): string {
  // Without this check, calls with a blank id could end up sharing one task.
  requireText(agentRunId, 'agentRunId');
  requireText(toolCallId, 'toolCallId');
  // The label and the order of the parts shape the id. Changing either would give a repeated call
  // a new id, and its stored task would not be found.
  return stableToolId('ambrel.workflow.vevavi-inspect.run-id.v1', [agentRunId, toolCallId]);
}

export function createVevaviInspectDurableTaskSpec(
  sessionId: string,
  options?: unknown,
  copy: ConversationCopy = defaultPersistedConversationCopy,
): DurableTaskSpec {
  requireText(sessionId, 'sessionId');
  return singleItemDurableTaskSpec({
    label: VEVAVI_INSPECT_CAPABILITY,
    sessionId,
    capability: VEVAVI_INSPECT_CAPABILITY,
    itemId: VEVAVI_INSPECT_ITEM_ID,
    title: copy('durable.task.vevaviInspect'),
    options: normalizeVevaviInspectOptions(options),
    retry: { maxAttempts: 2, backoffMs: 50 },
  });
}

function requireText(value: string, name: string): void {
  // Spaces alone count as empty, but the value itself is not trimmed for later use.
  if (!value.trim()) throw new Error(`${name} must not be empty`);
}

/** The call was made before, with another input or for another conversation. */
export class VevaviInspectDurableTaskConflictError extends Error {
  override readonly name = 'VevaviInspectDurableTaskConflictError';

  constructor(runId: string) {
    super(`vevavi.inspect Durable Task Run ${runId} is bound to a different Spec`);
  }
}

export class VevaviInspectDurableTaskExecutionError extends BoundToolDurableTaskExecutionError {
  override readonly name = 'VevaviInspectDurableTaskExecutionError';
}
