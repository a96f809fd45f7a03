import type { AgentRunStatus, AgentToolCallStatus } from '../../../../shared/contracts/agent-execution.js';

/** What a batch item came to, as canonical JSON with its hash. */
export interface CancelledBatchOutcome {
  outcomeJson: string;
  outcomeHash: string;
}

/** What ends with a run that a user stops. Everything joins the caller's transaction. */
export interface AgentRunCancellationRepository {
  getRun(
    runId: string,
  ): { sessionId: string; vevaviNodeId?: string; status: AgentRunStatus; contextJson: string | null } | undefined;
  /** `modelToolName` is the name in the context; the tool call itself has the capability. */
  listCompletedDurableTaskOutcomes(runId: string): { toolCallId: string; outputJson: string; modelToolName: string }[];
  listCompletedToolLoopOutcomes(runId: string): { toolCallId: string; outputJson: string }[];
  listActiveStepIds(runId: string): string[];
  findActiveBatchId(runId: string): string | undefined;
  /** The items in their order, each with the tool call of the same id. */
  listBatchItemsWithSteps(batchId: string): {
    ordinal: number;
    toolCallId: string;
    status: string;
    stepStatus?: AgentToolCallStatus;
    stepOutputJson?: string;
  }[];
  /** Leaves a settled item as it is. */
  settleBatchItemSucceeded(item: CancelledBatchOutcome & { batchId: string; ordinal: number; timestamp: string }): void;
  cancelActiveSteps(runId: string, reason: string, timestamp: string): void;
  cancelOpenBatchItems(items: CancelledBatchOutcome & { runId: string; error: string; timestamp: string }): void;
  /** Completed when all items have succeeded, else cancelled. */
  settleActiveBatches(runId: string, timestamp: string): void;
  /** The outcomes in the order of the items. */
  listBatchOutcomes(batchId: string): { toolCallId: string; toolName: string; outcomeJson: string }[];
  /** Leaves an ended run as it is. */
  cancelRun(run: { runId: string; detail: string; preservedContextJson: string | null; timestamp: string }): void;
}
