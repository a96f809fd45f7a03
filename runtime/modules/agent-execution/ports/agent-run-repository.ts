import type { AgentRun, AgentRunStatus } from '../../../../shared/contracts/agent-execution.js';
import type { SessionTitleState } from '../../conversation/session-records.js';

export interface AgentRunInsert {
  id: string;
  sessionId: string;
  kernel: AgentRun['kernel'];
  /** Makes it a run for this node. */
  vevaviNodeId?: string;
  title: string;
  createdAt: string;
}

/** An open run and a card that it makes, or asks to make. */
export interface CardAtWork {
  runId: string;
  sessionId: string;
  vevaviId: string;
  /** Missing where the run asks about something else. */
  nodeId?: string;
  /** The card is on no canvas any more. */
  isGone: boolean;
  isWaiting: boolean;
  /** The run is for this card alone. */
  isBound: boolean;
  /** The call that makes the card, in a run that may make others, too. */
  durableTaskId?: string;
}

/** Only members that are present are written; null empties a column. */
export interface AgentRunRowPatch {
  status?: AgentRunStatus;
  progress?: number;
  toolName?: string | null;
  detail?: string | null;
  approvalJson?: string | null;
  contextJson?: string | null;
}

/**
 * The rows of runs. Everything joins the caller's transaction. Each write has its condition in its statement, so that
 * somebody else who was faster is never overwritten; a boolean tells whether the row changed. Every write of the context
 * raises its revision, and some compare the revision that their caller has read.
 */
export interface AgentRunRepository {
  /** Nodes in the trash do not count. */
  vevaviNodeExists(vevaviId: string, nodeId: string): boolean;
  /** Whether somebody but this run works on the node, or generates something for it from elsewhere. */
  isNodeTaken(nodeId: string, runId?: string): boolean;
  /** What is made at this moment, in whatever conversation, and what waits for an answer of the user. */
  listCardsAtWork(): CardAtWork[];
  /** Begins it as running. Fails when its session or canvas is gone. */
  insert(run: AgentRunInsert): void;

  /** Changes only a run that is running. */
  updateRunningContext(runId: string, contextJson: string, timestamp: string): boolean;
  /** Whatever the status. */
  replaceContext(runId: string, contextJson: string, timestamp: string): boolean;
  /** Changes only an active run. */
  pauseForApproval(pause: {
    runId: string;
    progress: number;
    toolName: string;
    detail: string;
    approvalJson: string;
    contextJson: string;
    timestamp: string;
  }): boolean;
  /** Changes the run only while it waits for exactly this approval and has this context. */
  resumeFromApproval(resumption: {
    runId: string;
    progress: number;
    detail: string;
    contextJson: string;
    timestamp: string;
    expectedApprovalJson: string;
    expectedContextRevision: number;
  }): boolean;
  /** Changes only a queued or running run. */
  queueAfterInterruptedApproval(settlement: {
    runId: string;
    detail: string;
    contextJson: string;
    timestamp: string;
  }): boolean;
  /** Changes only an active run, and removes its context. */
  completeActive(runId: string, detail: string, timestamp: string): boolean;
  /** Changes only an active run, and with a revision only while its context has this one. */
  updateActive(update: {
    runId: string;
    patch: AgentRunRowPatch;
    expectedContextRevision?: number;
    timestamp: string;
  }): boolean;
  /** Whatever the status. */
  persistCleanupFailure(runId: string, failure: { status: AgentRunStatus; detail: string; timestamp: string }): boolean;
  /** Turns a failed run into a completed one. */
  recoverFailedRun(runId: string, recovery: { detail: string; timestamp: string }): boolean;
  /** Fails the tool calls that are still active. */
  failActiveAgentToolCalls(runId: string, reason: string, timestamp: string): void;

  // Each of these gives what one service must know, and nothing for a run that does not exist.
  getStatus(runId: string): AgentRunStatus | undefined;
  getContext(runId: string): string | null;
  getContextState(runId: string): { revision: number; contextJson: string | null } | undefined;
  getExecutionState(runId: string): { status: AgentRunStatus; contextJson: string | null } | undefined;
  getInputState(runId: string): AgentRunInputState | undefined;
  getCompletionState(runId: string): AgentRunCompletionState | undefined;
  getApprovalState(runId: string): AgentRunApprovalState | undefined;
  getCleanupState(runId: string): AgentRunCleanupState | undefined;
}

export interface AgentRunInputState {
  sessionId: string;
  kernel: AgentRun['kernel'];
  status: AgentRunStatus;
  contextJson: string | null;
}

export interface AgentRunCompletionState {
  sessionId: string;
  vevaviNodeId?: string;
  status: AgentRunStatus;
  detail?: string;
  contextJson: string | null;
  sessionTitle: string;
  sessionTitleState: SessionTitleState;
}

export interface AgentRunApprovalState {
  sessionId: string;
  vevaviNodeId?: string;
  status: AgentRunStatus;
  contextJson: string | null;
  approvalJson: string | null;
  contextRevision: number;
}

export interface AgentRunCleanupState {
  sessionId: string;
  vevaviNodeId?: string;
  kernel: AgentRun['kernel'];
  status: AgentRunStatus;
  detail?: string;
}

export interface AgentRunReadRepository {
  /** The run as pages and agents see it, without its tool calls. */
  get(runId: string): Omit<AgentRun, 'steps'> | undefined;
  /** Lists failed runs of the conversation itself since an agent has last completed one there, the oldest first. */
  listLatestFailed(sessionId: string): Pick<AgentRun, 'id' | 'createdAt'>[];
  /** Whether another run of the same conversation was open at that time. */
  hasOtherAt(runId: string, time: string): boolean;
}
