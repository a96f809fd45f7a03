import type {
  ApprovalDecision,
  ApprovalNotice,
  ApprovalRequest,
  InteractionResponse,
  ToolExecutionOwner,
} from '../../../shared/contracts/agent-execution.js';

/** What a tool shows the user before it acts, and which answers it offers. */
export interface ApprovalRequestInput {
  agentRunId: string;
  sessionId: string;
  toolCallId: string;
  /** The name under which the model knows the tool. */
  modelToolName: string;
  capability: string;
  /** Default: `durable_task`. */
  executionOwner?: ToolExecutionOwner;
  /** What the approval covers. Whoever acts on it must use exactly this. */
  input: unknown;
  title: string;
  summary: string;
  riskClass: ApprovalRequest['riskClass'];
  /** `deny` and `allow_once` always; `allow_session` exactly with a grant. */
  allowedDecisions: ApprovalDecision[];
  notice?: ApprovalNotice;
  /** Words the notice anew when the turn of the question has come, or fails where there is nothing left to ask. */
  noticeInTurn?(): ApprovalNotice;
  /** Fails where there is nothing left to ask, also while the question stands: then a change of the canvas takes it back. */
  assertCurrent?(): void;
  /** Only the caller can act on the answer, so a restart ends the run. */
  completion?: ApprovalRequest['completion'];
  /** The standing permission that `allow_session` gives this conversation. */
  sessionGrant?: ApprovalRequest['sessionGrant'];
  externalDataUse?: ApprovalRequest['externalDataUse'];
  /** The user must answer even where everything is allowed. */
  ignoreSessionApprovalMode?: boolean;
  /** The user has just asked for exactly this, and it costs nothing: there is nothing left to ask. */
  isAgreed?: boolean;
  /** Whether the user has written something that the model has not heard yet. Then nobody is asked, and nothing is paid. */
  hasUnheardText?(): boolean;
  signal?: AbortSignal;
}

export interface AllowedApproval {
  approvalId: string;
  /** The stored step; only for calls that the agent's own loop carries out. */
  agentToolCallId?: string;
  interactionResponse?: InteractionResponse;
  /** Set where the user was asked, and had not allowed it before. */
  isAnswered?: true;
}

/** What the approved call came to. */
export interface ApprovalCompletion {
  runId: string;
  approvalId: string;
  /** A record or a text. */
  result: unknown;
  isError: boolean;
}

/** How tools ask. `complete` follows once for every request that was allowed, also when the effect has failed. */
export interface ApprovalRuntime {
  /** Fails when the user declines. */
  request(input: ApprovalRequestInput): Promise<AllowedApproval>;
  complete(completion: ApprovalCompletion): void;
  /** Takes back the question about points that the run waits with, if any: its call ends as one that never began. */
  withdrawPaid(runId: string, reason: string): void;
}

export type ApprovalPhase = 'queued_approval' | 'waiting_approval' | 'executing';

export interface ApprovalPhaseReport {
  approvalId: string;
  runId: string;
  sessionId: string;
  toolCallId: string;
  toolName: string;
  input: unknown;
  phase: ApprovalPhase;
}

export interface ApprovalOutcome {
  request: ApprovalRequest;
  approved: boolean;
  /** False after a restart: nobody waits for the answer any more, and the caller must carry it out. */
  continuedInProcess: boolean;
  interactionResponse?: InteractionResponse;
}
