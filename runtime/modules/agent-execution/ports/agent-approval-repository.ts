import type { AgentToolCallStatus, ToolExecutionOwner } from '../../../../shared/contracts/agent-execution.js';

/** What exactly was decided on. */
export interface ApprovalDecisionKey {
  runId: string;
  sessionId: string;
  toolCallId: string;
  modelToolName: string;
  capability: string;
  inputHash: string;
}

export interface ApprovalDecisionRecord {
  approvalId: string;
  approved: boolean;
  approvalScope: 'once' | 'session';
  executionOwner: ToolExecutionOwner;
  /** The declared uses of data that leaves the machine. */
  grantJson: string;
  grantHash: string;
  decidedAt: string;
}

/** What a user has allowed for the rest of a conversation. */
export interface ApprovalSessionGrant {
  sessionId: string;
  capability: string;
  grantKey: string;
  grantLabel: string;
  sourceApprovalId: string;
  createdAt: string;
}

export interface InterruptedApprovalRow {
  stepId: string;
  sessionId: string;
  toolCallId: string;
  /** The capability. */
  toolName: string;
  inputJson: string;
  externalExecutionId?: string;
  modelToolName: string;
  inputHash: string;
  contextJson: string;
  /** The id of the latest paid execution of the call. */
  observedExecutionId?: string;
}

export interface InterruptedApprovalSettlement {
  sessionId: string;
  status: AgentToolCallStatus;
  inputJson: string;
  modelToolName: string;
  inputHash: string;
  approved: boolean;
  contextJson: string;
}

export type ExternalDataApprovalRow = ApprovalDecisionRecord &
  ApprovalDecisionKey & {
    step: { runId: string; sessionId: string; toolCallId: string; toolName: string; inputJson?: string };
  };

/**
 * Decisions are written once and never change. Whoever acts on one finds it here again and computes its hashes anew.
 * Everything joins the caller's transaction.
 */
export interface AgentApprovalRepository {
  hasActiveToolBatch(runId: string): boolean;
  hasDurableTaskBinding(runId: string, toolCallId: string): boolean;
  /** Fails when the approval, or the tool call, is decided already. */
  insertDecision(decision: ApprovalDecisionKey & ApprovalDecisionRecord): void;
  /** An existing grant stays as it is. */
  insertSessionGrant(grant: ApprovalSessionGrant): void;
  hasSessionGrant(sessionId: string, capability: string, grantKey: string): boolean;
  countDecisions(runId: string, capability: string, since: string): number;
  /** Approved calls of the tool loop that were never settled. Any column may be missing: the caller checks them. */
  listInterruptedApprovedToolCalls(runId: string): Partial<InterruptedApprovalRow>[];
  getInterruptedApprovalSettlement(
    stepId: string,
    runId: string,
    toolCallId: string,
  ): InterruptedApprovalSettlement | undefined;
  /** The decision on this step's tool call. */
  findExternalDataApproval(runId: string, stepId: string): ExternalDataApprovalRow | undefined;
  findDecision(key: ApprovalDecisionKey): ApprovalDecisionRecord | undefined;
}
