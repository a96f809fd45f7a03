import type { ToolStepKind } from '../../shared/contracts/agent-execution.js';
import {
  type ConversationCopy,
  defaultPersistedConversationCopy,
  type PersistedConversationCopyKey,
} from '../../shared/copy/persisted-conversation-copy.js';
import type { DurableTaskSpec } from '../modules/durable-task/durable-task-spec.js';
import type { BoundToolDescriptor, DecodedToolTaskInput, ToolCallIdentity } from '../tool-runtime/bound-tool.js';
import type { ToolDefinition } from '../tool-runtime/tool-adapter.js';
import { decodeSingleItemInput, singleItemDurableTaskSpec, toolCallDurableTaskId } from './adapter-shape.js';

/** A tool whose calls become durable tasks with a single item: all that others need to know of it. */
export interface DurableTool {
  definition: ToolDefinition;
  itemId: string;
  stepKind: ToolStepKind;
  /** Tells the user that a task went on after a restart. */
  recoveryDetailKey: PersistedConversationCopyKey;
  /** Does a task need to know the canvas of its conversation? */
  isOnCanvas: boolean;
  /** May new tasks begin? They may unless it says otherwise. */
  isEnabled?(environment: Readonly<Record<string, string | undefined>>): boolean;
  /** What the model may send, where a task holds more than that. */
  normalizeCall?: ToolDefinition['normalizeInput'];
  executionError?: BoundToolDescriptor['executionError'];
  createSpec(sessionId: string, input: unknown, copy?: ConversationCopy, identity?: ToolCallIdentity): DurableTaskSpec;
  decodeInput(persisted: unknown): DecodedToolTaskInput;
  /** The id of the task, the same for the same call of the model, so that a repeated one finds it. */
  taskId(agentRunId: string, toolCallId: string): string;
}

type TaskFunction = 'createSpec' | 'decodeInput' | 'taskId';

/** A tool whose tasks differ in their input alone. */
export function durableTool(
  tool: Omit<DurableTool, TaskFunction> & {
    /** Goes into the ids of its tasks, with the capability where several tools share it. */
    family: string;
    isFamilyShared?: boolean;
    /** Begins its messages; its capability unless given. */
    label?: string;
    titleKey: PersistedConversationCopyKey;
    retry: { maxAttempts: number; backoffMs: number };
  },
): DurableTool {
  const { definition, itemId, family, isFamilyShared, titleKey, retry } = tool;
  const { capability } = definition.spec;
  const { label = capability } = tool;
  return {
    ...tool,
    createSpec(sessionId, input, copy = defaultPersistedConversationCopy) {
      const options = definition.normalizeInput(input);
      return singleItemDurableTaskSpec({ label, sessionId, capability, itemId, title: copy(titleKey), options, retry });
    },
    decodeInput: (persisted) => decodeSingleItemInput(persisted, label, definition.normalizeInput),
    taskId: (agentRunId, toolCallId) =>
      toolCallDurableTaskId(family, label, { agentRunId, toolCallId, ...(isFamilyShared && { capability }) }),
  };
}

/** The functions of several tools, by their capability. */
export function durableToolTasks<Capability extends string>(tools: readonly DurableTool[]) {
  const toolOf = (capability: Capability) => tools.find(({ definition }) => definition.spec.capability === capability)!;
  return {
    createSpec: (task: { capability: Capability; sessionId: string; input: unknown; copy?: ConversationCopy }) =>
      toolOf(task.capability).createSpec(task.sessionId, task.input, task.copy),
    decodeInput: (capability: Capability, persisted: unknown) => toolOf(capability).decodeInput(persisted),
    taskId: (capability: Capability, agentRunId: string, toolCallId: string) =>
      toolOf(capability).taskId(agentRunId, toolCallId),
  };
}
