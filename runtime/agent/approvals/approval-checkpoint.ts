import { isRecord } from '../../../shared/values/is-record.js';
import type { NewApprovalRequest } from '../../modules/agent-execution/application/approval-requests.js';
import {
  type DurableAgentContext,
  type DurableAgentMessage,
  type DurableToolCallPart,
  parseDurableAgentContext,
} from '../../modules/agent-execution/domain/durable-agent-context.js';

/** What the run has stored of its doings, if anything. */
export function readCheckpoint(contextJson: string | null): DurableAgentContext | undefined {
  if (contextJson === null) return undefined;
  try {
    return parseDurableAgentContext(contextJson);
  } catch (cause) {
    throw new Error('Approval checkpoint is corrupted', { cause });
  }
}

export function withMessages(
  context: DurableAgentContext | undefined,
  ...messages: DurableAgentMessage[]
): DurableAgentContext {
  return { ...context, messages: [...(context?.messages ?? []), ...messages] };
}

export function requestMessages({
  id: approvalId,
  summary,
  toolCallId,
  toolName,
  input,
}: NewApprovalRequest): DurableAgentMessage[] {
  const toolCall: DurableToolCallPart = { type: 'tool-call', toolCallId, toolName, input };
  return [
    { role: 'user', content: summary },
    { role: 'assistant', content: [toolCall, { type: 'tool-approval-request', approvalId, toolCall }] },
  ];
}

export function responseMessage(approvalId: string, approved: boolean, reason: string): DurableAgentMessage {
  return { role: 'tool', content: [{ type: 'tool-approval-response', approvalId, approved, reason }] };
}

/** The result of an approved call in the form in which a checkpoint keeps it. */
export function toolOutput(result: unknown, isError: boolean): object {
  const output = isRecord(result) ? result : { value: String(result ?? '') };
  return isError ? { error: output } : output;
}

export function isErrorOutput(output: object): boolean {
  return 'error' in output || ('type' in output && output.type === 'error-text');
}
