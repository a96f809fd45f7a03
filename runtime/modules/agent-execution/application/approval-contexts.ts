/*
 * Guards the message history of a run around an approval, once when it pauses and once when the
 * user decides. Each check serializes the proposed context, parses that text back, compares it
 * with the stored context and returns the same text for storing. Pausing may add messages but not
 * lose or alter earlier tool calls and results, while a decision may add one message only. A
 * violation throws, so the caller gets no text to store.
 */
import type { ApprovalRequest } from '../../../../shared/contracts/agent-execution.js';
import { canonicalizeProviderInput } from '../../../kernel/canonicalize-provider-input.js';
import {
  type DurableAgentContext,
  type DurableAgentMessage,
  findRewrittenToolMessage,
  parseDurableAgentContext,
  scanCheckpointToolMessages,
  scanStoredAgentContext,
} from '../domain/durable-agent-context.js';

/**
 * The context of a run that waits for an approval, as text. It holds the very call that the user is asked about, and all
 * that the stored one holds.
 */
export function checkedPauseContext(
  storedJson: string | null,
  context: DurableAgentContext,
  { toolCallId, toolName, input }: ApprovalRequest,
): string {
  // Judged as it will be read again.
  const contextJson = JSON.stringify(context);
  const next = scanCheckpointToolMessages(parseDurableAgentContext(contextJson).messages);
  const call = next.unresolved.find((unresolved) => unresolved.toolCallId === toolCallId);
  // If no unresolved call has this id, `call` is undefined and the first comparison already fails,
  // so a missing call and a mismatched one give the same error.
  if (call?.toolName !== toolName || call.canonicalInput !== canonicalizeProviderInput(input)) {
    throw new Error('Approval context must contain the current unresolved Tool Call');
  }
  const stored = scanStoredAgentContext(storedJson);
  // With no stored context to scan there is nothing to preserve, and this check passes.
  const rewritten = stored && findRewrittenToolMessage(stored, next);
  if (rewritten) {
    const message = rewritten.kind === 'call' ? 'Tool Call' : 'Tool Result';
    throw new Error(`Approval context cannot omit or modify ${message} ${rewritten.toolCallId}`);
  }
  return contextJson;
}

/** The context after a decision, as text: the stored one, followed by nothing but the response to this approval. */
export function checkedDecisionContext(
  storedJson: string | null,
  context: DurableAgentContext,
  response: { approvalId: string; approved: boolean },
): string {
  const contextJson = JSON.stringify(context);
  const stored = parseDurableAgentContext(storedJson).messages;
  const next = parseDurableAgentContext(contextJson).messages;
  const added = next.at(-1);
  // With three stored messages the new context must have four, the first three equal to the stored
  // ones. The length alone would let an earlier message be swapped.
  if (next.length !== stored.length + 1 || !isSame(next.slice(0, -1), stored)) {
    throw new Error('Approval decision context must append exactly one response message');
  }
  const parts = responsesIn(added);
  // Counting the content as well as the responses keeps any other part from riding along in the
  // same message.
  const isResponse =
    added?.role === 'tool' &&
    added.content.length === 1 &&
    parts[0]?.approvalId === response.approvalId &&
    parts[0].approved === response.approved;
  if (!isResponse) throw new Error('Approval decision context is missing the matching approval response');
  // Searches only the stored messages, so the new response does not match itself. An earlier
  // answer blocks this one whether it allowed or denied.
  if (stored.flatMap(responsesIn).some(({ approvalId }) => approvalId === response.approvalId)) {
    throw new Error('Approval decision already exists and cannot be consumed again');
  }
  return contextJson;
}

function isSame(messages: readonly DurableAgentMessage[], others: readonly DurableAgentMessage[]): boolean {
  // Compares canonical text, so key order does not matter, but the order of the messages does.
  return canonicalizeProviderInput(messages) === canonicalizeProviderInput(others);
}

function responsesIn(message: DurableAgentMessage | undefined) {
  // A missing message, or one whose content is not a list of parts, holds no responses.
  if (!Array.isArray(message?.content)) return [];
  return message.content.filter((part) => part?.type === 'tool-approval-response');
}
