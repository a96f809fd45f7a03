import type { ApprovalDecision, ApprovalRequest } from '../../../shared/contracts/agent-execution.js';
import { cloneToolJson, stableToolId } from '../../kernel/tool-json.js';
import {
  approvalInputHash,
  type NewApprovalRequest,
} from '../../modules/agent-execution/application/approval-requests.js';
import { maxGrantLabelLength } from '../../modules/agent-execution/domain/grant-label.js';
import type { ApprovalRequestInput } from './approval-runtime.js';

const knownDecisions: readonly ApprovalDecision[] = ['deny', 'allow_once', 'allow_session'];

/**
 * The request as the user will see it. It is a copy: whatever happens to the input while the request waits, the approval
 * covers what was asked.
 */
export function createApprovalRequest(input: ApprovalRequestInput): NewApprovalRequest {
  const { agentRunId: runId, toolCallId, modelToolName: toolName, capability, executionOwner = 'durable_task' } = input;
  if ([runId, input.sessionId, toolCallId, toolName, capability].some((text) => !text.trim())) {
    throw new Error('Approval identity fields cannot be empty');
  }
  const allowedDecisions = [...new Set(input.allowedDecisions)];
  checkOffer(allowedDecisions, input.sessionGrant);
  const { riskClass, notice, completion, sessionGrant, externalDataUse, title, summary } = input;
  return cloneToolJson({
    id: stableToolId('ambrel.pi-approval.v1', [
      ...[runId, toolCallId, toolName, capability],
      approvalInputHash(input.input),
    ]),
    runId,
    toolName,
    toolCallId,
    capability,
    executionOwner,
    riskClass,
    allowedDecisions,
    notice,
    completion,
    sessionGrant,
    externalDataUse,
    title,
    summary,
    input: input.input,
  });
}

function checkOffer(decisions: readonly ApprovalDecision[], grant: ApprovalRequest['sessionGrant']): void {
  const offersSession = decisions.includes('allow_session');
  if (grant && !(isLabel(grant.key, 240) && isLabel(grant.label, maxGrantLabelLength) && offersSession)) {
    throw new Error('Approval Session grant is invalid');
  }
  if (offersSession && !grant) throw new Error('Approval Session decision does not match the grant declaration');
  const isComplete = decisions.includes('deny') && decisions.includes('allow_once');
  if (!isComplete || !decisions.every((decision) => knownDecisions.includes(decision))) {
    throw new Error('Approval decision scope is invalid');
  }
}

function isLabel(text: string, maxLength: number): boolean {
  return text.trim() !== '' && text.length <= maxLength;
}
