import type { ToolStepKind } from '../../shared/contracts/agent-execution.js';
import type { PersistedConversationCopyKey } from '../../shared/copy/persisted-conversation-copy.js';
import { type FailureReason, PassedOnError } from '../kernel/domain-error.js';
import type { ToolJson } from '../kernel/tool-json.js';
import type { DurableTaskSpec } from '../modules/durable-task/durable-task-spec.js';

/** What the input of a task's item says, once decoded. */
export interface DecodedToolTaskInput {
  sessionId: string;
  vevaviId?: string;
  input: ToolJson;
}

/** `invalid`: the task has ended without an output, or not at all. */
export type BoundToolFailureStatus = 'failed' | 'cancelled' | 'invalid';

/** The call of a tool by the model. */
export interface ToolCallIdentity {
  agentRunId: string;
  toolCallId: string;
}

/** How one model tool runs as a durable task with a single item. */
export interface BoundToolDescriptor {
  capability: string;
  itemId: string;
  modelToolName: string;
  specVersion: number;
  stepKind: ToolStepKind;
  /** May new tasks begin? One that was interrupted is finished in any case. */
  enabled: boolean;
  /** Tells the user that the task went on after a restart. */
  recoveryDetailKey?: PersistedConversationCopyKey;
  recoveryDetail?: string;
  normalizeInput(input: unknown): ToolJson;
  createSpec(sessionId: string, input: ToolJson, identity: ToolCallIdentity): DurableTaskSpec;
  /** The id of the task, the same for the same call. */
  durableTaskId(agentRunId: string, toolCallId: string): string;
  decodeTaskInput(persisted: unknown): DecodedToolTaskInput;
  executionError(...failure: ConstructorParameters<typeof BoundToolDurableTaskExecutionError>): Error;
}

export class BoundToolDurableTaskExecutionError extends PassedOnError {
  override readonly name: string = 'BoundToolDurableTaskExecutionError';
  readonly status: BoundToolFailureStatus;
  /** What the model reads. */
  readonly outcomeText: string;

  constructor(status: BoundToolFailureStatus, message: string, outcomeText = message, reason?: FailureReason) {
    super(message, reason);
    this.status = status;
    this.outcomeText = outcomeText;
  }
}

export interface ModelToolInvocation extends ToolCallIdentity {
  sessionId: string;
  modelToolName: string;
  /** The input as the model wrote it. */
  input: unknown;
  signal?: AbortSignal;
  /** Gets all that the program of the tool has printed so far, each time there is more. Must not throw. */
  onOutput?(output: string): void;
}

/** Runs a tool as a durable task and gives its output. */
export interface CapabilityRuntime {
  executeModelTool(invocation: ModelToolInvocation): Promise<ToolJson>;
}
