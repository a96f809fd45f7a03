/*
 * Rebuilds a tool call that was interrupted around its approval from a stored row, and writes its
 * failure into the saved agent context. Both exported functions go through proveCall, which ties
 * the input to the approved hash and to the call recorded in the checkpoint. Nothing is returned
 * from a row that fails one of these tests; an error is thrown instead.
 */
import { canonicalizeProviderInput } from '../../../kernel/canonicalize-provider-input.js';
import {
  type DurableAgentContext,
  parseDurableAgentContext,
  scanCheckpointToolMessages,
  toolResultMessage,
} from '../domain/durable-agent-context.js';
import type { InterruptedApprovalRow } from '../ports/agent-approval-repository.js';
import { approvalInputHash } from './approval-requests.js';

export interface InterruptedApprovedToolCall {
  stepId: string;
  sessionId: string;
  toolCallId: string;
  /** The name by which the model knows the tool. */
  toolName: string;
  capability: string;
  input: unknown;
  /**
   * True if the checkpoint already holds a result for this call, so that a second one need not be
   * added.
   */
  contextHasResult: boolean;
  /** The id of the paid execution that the call had begun. */
  externalExecutionId?: string;
}

type ApprovedCall = Pick<
  InterruptedApprovalRow,
  'toolCallId' | 'modelToolName' | 'inputJson' | 'inputHash' | 'contextJson'
>;

export function readInterruptedCall(row: Partial<InterruptedApprovalRow>): InterruptedApprovedToolCall {
  if (!isComplete(row)) throw new Error('Interrupted-approval recovery record is corrupted');
  const { stepId, sessionId, toolCallId, modelToolName, toolName: capability } = row;
  const { input, hasResult } = proveCall(row);
  // The observed id wins over the other one when a row has both.
  const externalExecutionId = row.observedExecutionId ?? row.externalExecutionId;
  return {
    stepId,
    sessionId,
    toolCallId,
    toolName: modelToolName,
    capability,
    input,
    contextHasResult: hasResult,
    ...(externalExecutionId !== undefined && { externalExecutionId }),
  };
}

/**
 * Only the required columns are tested. The two execution ids may be absent, and an empty string
 * passes here.
 */
function isComplete(row: Partial<InterruptedApprovalRow>): row is InterruptedApprovalRow {
  const { stepId, sessionId, toolCallId, toolName, modelToolName, inputJson, inputHash, contextJson } = row;
  const columns = [stepId, sessionId, toolCallId, toolName, modelToolName, inputJson, inputHash, contextJson];
  return columns.every((column) => typeof column === 'string');
}

/** The context in which the call has failed, unless it had a result already. */
export function settledContext(call: ApprovedCall, error: string): string {
  const { context, hasResult } = proveCall(call);
  // Returns the stored text itself, not a new serialization, so a settled context stays the same
  // to the last character.
  if (hasResult) return call.contextJson;
  const { toolCallId, modelToolName: toolName } = call;
  // The context was parsed from the row's text just above, so adding to it leaves the caller's row
  // unchanged.
  context.messages.push(toolResultMessage({ toolCallId, toolName }, { error: { value: error } }));
  return JSON.stringify(context);
}

/** The call is the one that the user approved, and the one that the agent made. */
function proveCall({ toolCallId, modelToolName, inputJson, inputHash, contextJson }: ApprovedCall): {
  input: unknown;
  context: DurableAgentContext;
  hasResult: boolean;
} {
  const input: unknown = JSON.parse(inputJson);
  // The hash is taken from the parsed input, not from the stored text. It shows that the input is
  // still the one that was approved.
  if (approvalInputHash(input) !== inputHash) {
    throw new Error('Interrupted-approval recovery input identity is corrupted');
  }
  const context = parseDurableAgentContext(contextJson);
  const { calls, results } = scanCheckpointToolMessages(context.messages);
  const call = calls.get(toolCallId);
  // The second proof is against the agent's own record. A call that the checkpoint lacks fails as
  // well, since its name is then undefined. The name compared is the one the model uses, not the
  // capability.
  if (call?.toolName !== modelToolName || call.canonicalInput !== canonicalizeProviderInput(input)) {
    throw new Error('Interrupted-approval recovery checkpoint does not match the Tool Call');
  }
  return { input, context, hasResult: results.has(toolCallId) };
}
