/** A paid generation for a card that has not come to its end: starting it anew might charge the user twice. */
export interface PendingVevaviExecution {
  source: 'provider_runtime';
  executionId: string;
  targetNodeId: string;
  provider: string;
  capability: string;
  /** The phase as the journal has it. */
  phase: string;
  externalExecutionId?: string;
  remoteStatus?: string;
  recoverable: boolean;
  requiresAttention: boolean;
  updatedAt: string;
}
