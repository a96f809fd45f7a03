export type AgentToolBatchStatus = 'running' | 'completed' | 'failed' | 'cancelled' | 'needs_attention';
export type AgentToolBatchItemStatus = 'pending' | 'running' | 'succeeded' | 'failed' | 'cancelled' | 'needs_attention';

export interface NewAgentToolBatch {
  id: string;
  runId: string;
  batchHash: string;
  /** The calls in the order in which they run. */
  items: readonly NewAgentToolBatchItem[];
  timestamp: string;
}

export interface NewAgentToolBatchItem {
  toolCallId: string;
  toolName: string;
  rawInputJson: string;
  rawInputHash: string;
  normalizedInputJson: string;
  normalizedInputHash: string;
}

export interface AgentToolBatchItemRow {
  batchId: string;
  ordinal: number;
  toolCallId: string;
  toolName: string;
  normalizedInputJson: string;
  status: AgentToolBatchItemStatus;
  outcomeJson: string | null;
  claimToken: string | null;
  leaseExpiresAtMs: number | null;
}

/** The tool calls of one turn of the model, as a group that runs in order. Everything joins the caller's transaction. */
export interface AgentToolBatchRepository {
  /** A run has at most one batch that is not settled. */
  findActiveIdentity(runId: string): { id: string; batchHash: string } | undefined;
  findStatus(batchId: string): AgentToolBatchStatus | undefined;
  /** The items in their order. */
  listItems(batchId: string): AgentToolBatchItemRow[];
  findItem(runId: string, toolCallId: string): AgentToolBatchItemRow | undefined;
  /** The batch becomes the next turn of its run. */
  insert(batch: NewAgentToolBatch): void;
  claimItem(item: {
    batchId: string;
    ordinal: number;
    claimToken: string;
    leaseExpiresAtMs: number;
    timestamp: string;
  }): void;
  /** Nobody holds it any longer. */
  settleItem(item: {
    batchId: string;
    ordinal: number;
    status: AgentToolBatchItemStatus;
    outcomeJson: string;
    outcomeHash: string;
    error: string | null;
    timestamp: string;
  }): void;
  settleBatch(batchId: string, status: AgentToolBatchStatus, timestamp: string): void;
}
