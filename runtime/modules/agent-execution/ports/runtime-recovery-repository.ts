/** What users then read about their runs, in the language of the application. */
export interface RuntimeRecoveryTexts {
  noCheckpoint: string;
  waitingAfterRestart: string;
  piWaitingAfterRestart: string;
  maxAttempts: string;
  writeNeedsConfirmation: string;
  approvalInterrupted: string;
}

/** Settles what the last process left running. Everything joins the caller's transaction. */
export interface RuntimeRecoveryRepository {
  // These six are called in this order, with one timestamp: each relies on what the ones before it have written.
  settleInterruptedToolLoopSteps(texts: RuntimeRecoveryTexts, timestamp: string): void;
  listToolLoopStepIdsWithError(errors: readonly string[], timestamp: string): string[];
  /** Settles the runs of kernels other than `pi`. */
  settleInterruptedRuns(texts: RuntimeRecoveryTexts, timestamp: string): void;
  queueInterruptedPiRuns(texts: RuntimeRecoveryTexts, timestamp: string): void;
  /** Approvals whose effect was to be carried out by a command of the last process. */
  failInProcessApprovals(texts: RuntimeRecoveryTexts, timestamp: string): void;
  readyIdleSessions(timestamp: string): void;

  /** Leaves out runs that have a running tool batch. */
  listQueuedPiRunsWithContext(): { runId: string; contextJson: string }[];
  listStepIdentities(runId: string): { toolCallId: string; toolName: string }[];
  hasDurableTaskBinding(runId: string, toolCallId: string): boolean;
  /** False when the run is no longer queued. */
  replaceQueuedContext(runId: string, contextJson: string, timestamp: string): boolean;
}
