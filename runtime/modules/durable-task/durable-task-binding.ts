/*
 * Ties durable task items to the tool calls of an agent run and checks those ties in both
 * directions. checkDurableTaskBindings tests a whole set against its task record, while
 * readDurableTaskBinding rebuilds one binding from a database row. Both end up in checkBinding, so
 * a stored row has to meet the same field rules as a new binding. Every violation goes through
 * invalid, and the first one found ends the check.
 */
import type { AgentRunStatus, ToolStepKind } from '../../../shared/contracts/agent-execution.js';
import type { SQLiteRow } from '../../infrastructure/sqlite/record-mappers.js';
import type { DurableTaskRecord, DurableTaskStatus } from './durable-task-record.js';
import { checkWholeNumber, invalid } from './durable-task-store-errors.js';

/** Says for which tool call of an agent run an item works. */
export interface DurableTaskBinding {
  durableTaskId: string;
  itemId: string;
  agentRunId: string;
  sessionId: string;
  /** The model's own id of the call. */
  toolCallId: string;
  capability: string;
  specVersion: number;
  modelToolName: string;
  stepKind: ToolStepKind;
  /** The agent tool call that shows the item; set once. */
  projectedAgentToolCallId?: string;
  createdAt: number;
}

/** A task that recovery has to look at. */
export interface UnsettledDurableTask {
  durableTaskId: string;
  status: DurableTaskStatus;
  agentRunId: string;
  parentStatus: AgentRunStatus;
}

/** How to tell the calls that a command of the page makes by itself, under a run without an agent. */
export const pageCommandCalls = { toolCallIdPrefix: 'direct-image-', capability: 'image.transform' };

export function isPageCommandCall({
  toolCallId,
  capability,
}: Pick<DurableTaskBinding, 'toolCallId' | 'capability'>): boolean {
  // Either sign is enough: a call with this capability counts whatever its id looks like.
  return capability === pageCommandCalls.capability || toolCallId.startsWith(pageCommandCalls.toolCallIdPrefix);
}

/**
 * Typed as a set of unknown so that has() accepts values that were cast but not yet checked.
 */
const stepKinds: ReadonlySet<unknown> = new Set<ToolStepKind>(['read', 'vevavi_mutation', 'creative']);

/**
 * Longest allowed length of each required text field. checkBinding loops over this table, so a new
 * text field is checked only once it is listed here; the optional projected id is checked
 * separately.
 */
const textFields = {
  durableTaskId: 240,
  itemId: 240,
  agentRunId: 240,
  sessionId: 240,
  toolCallId: 240,
  capability: 128,
  modelToolName: 128,
} as const satisfies Partial<Record<keyof DurableTaskBinding, number>>;

/**
 * Surrounding blanks are refused, not trimmed: 'a ' is invalid. The length counts UTF-16 units, so
 * an emoji outside the basic plane takes two.
 */
export function checkBindingText(value: unknown, label: string, maxLength = 240): void {
  const isValid =
    typeof value === 'string' &&
    value !== '' &&
    value === value.trim() &&
    !value.includes('\0') &&
    value.length <= maxLength;
  if (!isValid) invalid(`${label} is invalid`);
}

function checkBinding(binding: DurableTaskBinding, label: string): void {
  for (const [field, maxLength] of Object.entries(textFields)) {
    checkBindingText(binding[field as keyof typeof textFields], `${label}.${field}`, maxLength);
  }
  checkWholeNumber(binding.specVersion, 1, `${label}.specVersion`);
  if (!stepKinds.has(binding.stepKind)) invalid(`${label}.stepKind is invalid`);
  if (binding.projectedAgentToolCallId !== undefined) {
    checkBindingText(binding.projectedAgentToolCallId, `${label}.projectedAgentToolCallId`);
  }
  checkWholeNumber(binding.createdAt, 0, `${label}.createdAt`);
}

/** Checks that there is one binding for each item, all for the same agent run. */
export function checkDurableTaskBindings(record: DurableTaskRecord, bindings: readonly DurableTaskBinding[]): void {
  // Equal counts, together with the missing-item and duplicate checks below, prove full coverage:
  // three distinct known ids for three items leave no item without a binding.
  if (bindings.length !== record.spec.items.length) {
    invalid('Bound Durable Task must provide one binding for every spec item');
  }
  const itemIds = new Set<string>();
  const toolCalls = new Set<string>();
  for (const [index, binding] of bindings.entries()) {
    // typeof null is 'object', so null needs its own test before the fields are read.
    if (typeof binding !== 'object' || binding === null) invalid(`bindings[${index}] is invalid`);
    checkBinding(binding, `bindings[${index}]`);
    const { durableTaskId, itemId, agentRunId, sessionId, toolCallId } = binding;
    if (durableTaskId !== record.id) invalid(`Binding ${itemId} does not belong to Durable Task Run ${record.id}`);
    const item = record.spec.items.find(({ id }) => id === itemId);
    if (!item) invalid(`Binding references missing item ${itemId}`);
    if (item.capability !== binding.capability) invalid(`Binding ${itemId} capability does not match the spec`);
    if (itemIds.has(itemId)) invalid(`Binding item ${itemId} is duplicated`);
    itemIds.add(itemId);
    // The ids have passed checkBindingText, which refuses NUL, so the separator cannot occur in
    // them and two different pairs cannot give the same key. Without it, 'a' with 'bc' would equal
    // 'ab' with 'c'.
    const toolCall = `${agentRunId}\0${toolCallId}`;
    if (toolCalls.has(toolCall)) invalid(`Binding tool call ${toolCallId} is duplicated`);
    toolCalls.add(toolCall);
    // Comparing with the first binding is enough to make all of them agree; the first is compared
    // with itself.
    if (agentRunId !== bindings[0]!.agentRunId || sessionId !== bindings[0]!.sessionId) {
      invalid('Bindings for one Durable Task must belong to the same Agent Run and Session');
    }
  }
}

export function readDurableTaskBinding(row: SQLiteRow): DurableTaskBinding {
  const { agent_tool_call_id: projectedAgentToolCallId, created_at_ms: createdAt } = row;
  // NULL means that no tool call shows the item yet. A query that leaves the column out gives
  // undefined, which is refused as corrupted.
  if (projectedAgentToolCallId !== null && typeof projectedAgentToolCallId !== 'string') {
    invalid('binding.projectedAgentToolCallId is corrupted');
  }
  if (typeof createdAt !== 'number') invalid('binding.createdAt is corrupted');
  // Takes both names because the column is read but the error speaks of the field.
  const text = (column: string, field: string) => {
    const value = row[column];
    return typeof value === 'string' ? value : invalid(`binding.${field} is corrupted`);
  };
  const binding: DurableTaskBinding = {
    durableTaskId: text('task_id', 'durableTaskId'),
    itemId: text('item_id', 'itemId'),
    agentRunId: text('agent_run_id', 'agentRunId'),
    sessionId: text('session_id', 'sessionId'),
    toolCallId: text('tool_call_id', 'toolCallId'),
    capability: text('capability', 'capability'),
    specVersion: row.spec_version as number,
    modelToolName: text('model_tool_name', 'modelToolName'),
    stepKind: text('step_kind', 'stepKind') as ToolStepKind,
    ...(projectedAgentToolCallId !== null && { projectedAgentToolCallId }),
    createdAt,
  };
  // Has to run before checkBinding, which would report the same bad value as invalid instead of
  // corrupted.
  if (!stepKinds.has(binding.stepKind)) invalid('binding.stepKind is corrupted');
  // Also covers specVersion, which was only cast above: anything that is not a whole number of at
  // least 1 is refused here.
  checkBinding(binding, 'binding');
  return binding;
}
