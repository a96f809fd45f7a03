import { canonicalToolJson, cloneToolJson, type ToolJson, type ToolJsonObject } from '../kernel/tool-json.js';
import type { DurableTaskBinding } from '../modules/durable-task/durable-task-binding.js';
import { createDurableTaskRecord, type DurableTaskRecord } from '../modules/durable-task/durable-task-record.js';
import type { DurableTaskSpec } from '../modules/durable-task/durable-task-spec.js';
import type { BoundToolDescriptor, ModelToolInvocation } from '../tool-runtime/bound-tool.js';

/** A task whose only item carries out one call of a tool by the model. */
export interface BoundTask {
  record: DurableTaskRecord;
  binding: DurableTaskBinding;
  tool: BoundToolDescriptor;
}

/** A call whose input has passed the tool's own check. */
export type CheckedToolCall = Omit<ModelToolInvocation, 'input' | 'signal'> & { input: ToolJson };

type ToolCallPlace = Omit<CheckedToolCall, 'modelToolName' | 'input'>;

/** The task for a call: the same each time, except for its date and the language of its titles. */
export function createBoundTask(tool: BoundToolDescriptor, call: CheckedToolCall): BoundTask {
  const identity = bindingIdentity(tool, call);
  const record = createDurableTaskRecord(identity.durableTaskId, tool.createSpec(call.sessionId, call.input, call));
  return { record, binding: { ...identity, createdAt: record.createdAt }, tool };
}

export function isBindingOf(tool: BoundToolDescriptor, call: ToolCallPlace, binding: DurableTaskBinding): boolean {
  const expected = Object.entries(bindingIdentity(tool, call));
  return expected.every(([field, value]) => binding[field as keyof DurableTaskBinding] === value);
}

function bindingIdentity(tool: BoundToolDescriptor, call: ToolCallPlace) {
  const { itemId, capability, specVersion, modelToolName, stepKind } = tool;
  const { agentRunId, toolCallId, sessionId } = call;
  const durableTaskId = tool.durableTaskId(agentRunId, toolCallId);
  return {
    durableTaskId,
    itemId,
    agentRunId,
    toolCallId,
    sessionId,
    capability,
    specVersion,
    modelToolName,
    stepKind,
  };
}

/** Do both ask for the same work? Summary and titles do not count, because they are written for people. */
export function sameExecutionSpec(stored: DurableTaskSpec, expected: DurableTaskSpec): boolean {
  return executionText(stored) === executionText(expected);
}

function executionText({ schema, items }: DurableTaskSpec): string {
  const work = items.map(({ title: _, ...item }) => item);
  // The copy drops members without a value.
  return canonicalToolJson(cloneToolJson({ schema, items: work }));
}

const elevatedShellCapability = 'system.shell.exec.elevated';

/** What the model has asked for, taken from the stored task. */
export function boundTaskProjectionInput({ items }: DurableTaskSpec, binding: DurableTaskBinding): ToolJsonObject {
  const { itemId, capability, sessionId, agentRunId, toolCallId } = binding;
  const item = items.find(({ id }) => id === itemId);
  if (item?.capability !== capability) throw new Error('Durable Task binding does not match the persisted Spec');
  const input = requireObject(item.input, `${capability} input`);
  if (input.sessionId !== sessionId) {
    throw new Error(`${capability} persisted Session does not match the binding`);
  }
  const options = requireObject(input.options, `${capability} options`);
  if (capability !== elevatedShellCapability) return options;
  // The host has added for which call the user allowed the command.
  const { approval, ...command } = options;
  const allowed = requireObject(approval, 'Elevated Project Shell approval');
  if (allowed.agentRunId !== agentRunId || allowed.toolCallId !== toolCallId) {
    throw new Error('Elevated Project Shell approval does not match the binding');
  }
  return command;
}

function requireObject(value: ToolJson | undefined, label: string): ToolJsonObject {
  if (typeof value !== 'object' || value === null || Array.isArray(value))
    throw new Error(`${label} must be an object`);
  return value;
}
