import type {
  ApprovalDecision,
  ApprovalRequest,
  ToolExecutionOwner,
  ToolStepKind,
} from '../../../../shared/contracts/agent-execution.js';
import { canonicalizeProviderInput } from '../../../kernel/canonicalize-provider-input.js';
import { hashToolJson } from '../../../kernel/tool-json.js';
import { approvalGrantHash, canonicalApprovalGrant } from '../domain/canonical-approval-grant.js';
import { maxGrantLabelLength } from '../domain/grant-label.js';
import type {
  ApprovalDecisionKey,
  ApprovalDecisionRecord,
  ApprovalSessionGrant,
} from '../ports/agent-approval-repository.js';
import type { AgentRunApprovalState } from '../ports/agent-run-repository.js';

/** The call that is to be approved. */
export interface ApprovalPauseDefinition {
  toolCallId: string;
  /** The capability. */
  toolName: string;
  kind: ToolStepKind;
  input: unknown;
  executionOwner?: ToolExecutionOwner;
}

/** The revision of a new request follows from its run. */
export type NewApprovalRequest = Omit<ApprovalRequest, 'revision'> & { revision?: number };

/** Requests of older versions lack these two. */
type StoredRequest = Omit<ApprovalRequest, 'capability' | 'executionOwner'> &
  Partial<Pick<ApprovalRequest, 'capability' | 'executionOwner'>>;

/** What an approval covers: the gates hash the input that is about to be used, and compare. */
export function approvalInputHash(input: unknown): string {
  return hashToolJson('ambrel.tool-input.v1', input);
}

/** The request as it is stored: it asks for this call, and its revision tells it from an earlier one. */
export function checkedRequest(
  runId: string,
  run: AgentRunApprovalState,
  { toolCallId, toolName, input, executionOwner = 'tool_loop' }: ApprovalPauseDefinition,
  approval: NewApprovalRequest,
): ApprovalRequest {
  const request = { ...approval, revision: run.contextRevision + 1 };
  if (approval.revision !== undefined && approval.revision !== request.revision) {
    throw new Error('Approval request revision does not match the Agent Run');
  }
  const isForCall =
    request.runId === runId &&
    request.toolCallId === toolCallId &&
    request.capability === toolName &&
    request.executionOwner === executionOwner &&
    canonicalizeProviderInput(request.input) === canonicalizeProviderInput(input);
  if (!isForCall) throw new Error('Approval identity does not match the Agent Tool Call');
  canonicalApprovalGrant(request); // Refuses a route now that no decision could allow.
  if (run.approvalJson !== null && identityOf(JSON.parse(run.approvalJson)) !== identityOf(request)) {
    throw new Error('Agent Run is already bound to a different approval request');
  }
  return request;
}

/** All but the revision, which moves with each pause. */
function identityOf({ revision: _, ...request }: ApprovalRequest): string {
  return canonicalizeProviderInput(request);
}

/** The request that the run waits for, if it is the one that the user has seen. */
export function pendingRequest(
  run: AgentRunApprovalState,
  { runId, approvalId, expectedRevision }: { runId: string; approvalId: string; expectedRevision?: number },
): StoredRequest {
  const request: StoredRequest | undefined =
    run.status === 'waiting_approval' && run.approvalJson !== null ? JSON.parse(run.approvalJson) : undefined;
  if (request?.id !== approvalId || request.runId !== runId) {
    throw new Error('Approval request is stale; start the operation again');
  }
  const { revision } = request;
  const isCurrent =
    Number.isSafeInteger(run.contextRevision) &&
    Number.isSafeInteger(revision) &&
    revision >= 1 &&
    (expectedRevision ?? revision) === revision;
  if (!isCurrent) throw new Error('Approval request revision is stale; refresh and try again');
  return request;
}

export function decisionOn(
  request: StoredRequest,
  { sessionId, answer, decidedAt }: { sessionId: string; answer: ApprovalDecision | boolean; decidedAt: string },
): ApprovalDecisionKey & ApprovalDecisionRecord {
  if (!request.toolCallId) throw new Error('Approval request is missing Tool Call identity');
  const grantJson = canonicalApprovalGrant(request);
  return {
    approvalId: request.id,
    runId: request.runId,
    sessionId,
    toolCallId: request.toolCallId,
    modelToolName: request.toolName,
    capability: request.capability ?? 'image.generate',
    executionOwner: request.executionOwner ?? 'tool_loop',
    inputHash: approvalInputHash(request.input),
    grantJson,
    grantHash: approvalGrantHash(grantJson),
    approved: answer !== 'deny' && answer !== false,
    approvalScope: answer === 'allow_session' ? 'session' : 'once',
    decidedAt,
  };
}

export function sessionGrantOf(
  { sessionGrant }: StoredRequest,
  { sessionId, capability, approvalId, decidedAt }: ApprovalDecisionKey & ApprovalDecisionRecord,
): ApprovalSessionGrant {
  if (!isLabel(sessionGrant?.key, 240) || !isLabel(sessionGrant.label, maxGrantLabelLength)) {
    throw new Error('Approval Session grant is invalid');
  }
  return {
    sessionId,
    capability,
    grantKey: sessionGrant.key,
    grantLabel: sessionGrant.label,
    sourceApprovalId: approvalId,
    createdAt: decidedAt,
  };
}

function isLabel(text: string | undefined, maxLength: number): text is string {
  return !!text?.trim() && text.length <= maxLength;
}
