import type {
  AgentToolCall,
  AgentToolCallStatus,
  ToolExecutionOwner,
  ToolStepKind,
} from '../../../../shared/contracts/agent-execution.js';
import type { EffectToolCallWrites } from '../../../tool-runtime/effect-tool-call-writes.js';

/** Lists are in order of creation unless they say otherwise. */
export interface AgentToolCallReadRepository {
  get(stepId: string): AgentToolCall | undefined;
  /** Finds a call by the id that the model has given it. */
  findByToolCall(runId: string, toolCallId: string): AgentToolCall | undefined;
  hasNonTerminal(runId: string): boolean;
  /** Every given id is a key. */
  listByRunIds(runIds: readonly string[]): Map<string, AgentToolCall[]>;
  listByRun(runId: string, owner?: ToolExecutionOwner): AgentToolCall[];
  /** Lists calls of the runs of the conversation that wait for somebody to resume them. */
  listOfQueuedRuns(sessionId: string): AgentToolCall[];
  /** The newest first. */
  listByToolName(runId: string, toolName: string): AgentToolCall[];
}

export interface AgentToolCallRow {
  id: string;
  runId: string;
  sessionId: string;
  /** The model's own id of the call. */
  toolCallId: string;
  toolName: string;
  kind: ToolStepKind;
  inputJson: string;
  timestamp: string;
}

/** How a durable task stands, as its tool call shows it. */
export interface AgentToolCallProjection {
  status: AgentToolCallStatus;
  progress: number;
  detail?: string;
  attempt: number;
  maxAttempts: number;
  outputJson?: string;
  error?: string;
}

/**
 * Everything joins the caller's transaction. Operations that answer a boolean have their condition in the statement and
 * tell whether the call changed; the others change it whatever its status, which their caller has checked.
 */
export interface AgentToolCallWriteRepository extends EffectToolCallWrites {
  /** Running, in its first attempt. */
  insertToolLoopStep(step: AgentToolCallRow & { maxAttempts: number }): void;
  /** Waiting, with no attempt made yet. */
  insertWaitingApprovalStep(step: AgentToolCallRow): void;
  /** `toolName` is the capability. */
  insertDurableTaskAgentToolCall(
    step: AgentToolCallRow & AgentToolCallProjection & { durableTaskId: string; durableTaskItemId: string },
  ): void;
  updateDurableTaskProjection(step: AgentToolCallProjection & { stepId: string; timestamp: string }): void;
  /** Begins another attempt. */
  restart(stepId: string, timestamp: string): void;
  cancel(stepId: string, reason: string, timestamp: string): void;
  /** Leaves an ended call as it is. */
  pauseForApproval(stepId: string, inputJson: string, timestamp: string): void;
  /** Changes only an active call. */
  failInterruptedApproval(stepId: string, error: string, timestamp: string): boolean;
  /** Changes any but a cancelled call. */
  complete(stepId: string, outputJson: string | null, timestamp: string): boolean;
  /** A completed or cancelled call keeps its detail. */
  bindExternalExecution(binding: { stepId: string; executionId: string; detail: string; timestamp: string }): boolean;
  /** Shows the progress, and revives the run when it had failed, but only while no other run works on its node. */
  markProviderRecovery(recovery: {
    stepId: string;
    runId: string;
    progress: number;
    detail: string;
    timestamp: string;
  }): void;
  /** Ends a call that is neither completed nor cancelled. */
  fail(failure: {
    stepId: string;
    status: 'failed' | 'queued';
    progress: number;
    error: string;
    timestamp: string;
  }): boolean;
  /** Gives the call if it was active. */
  cancelByToolCall(cancellation: {
    runId: string;
    toolCallId: string;
    reason: string;
    timestamp: string;
  }): { stepId: string; sessionId: string } | undefined;
}
