/** The tool calls of one turn of the model, as a group that runs in order. */
export interface AgentToolBatchRepository {
  /** A run has at most one batch that is not settled. */
  findActiveIdentity(runId: string): { id: string; batchHash: string } | undefined;
}
