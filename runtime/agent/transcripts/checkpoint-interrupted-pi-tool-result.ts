import {
  messageText,
  type SessionManager,
  type ToolResultMessage,
  type TranscriptEntry,
  type TranscriptMessage,
  toolCallsOf,
} from '../../../packages/agent-loop/index.js';
import { promptBlock, promptJson } from '../../modules/vevavi-agent/prompt-block.js';
import { openPiTranscript, type PiTranscriptContext } from './open-pi-transcript.js';
import { agreement, type InterruptedToolResult, resultValue, toolResultOf } from './recovered-tool-result.js';
import { withoutNews } from './without-news.js';

export { openPiTranscript, type PiTranscriptContext } from './open-pi-transcript.js';
export type { InterruptedToolResult } from './recovered-tool-result.js';

/**
 * Writes the result of a tool call into the transcript, unless it is there: after a stop of the application, or when the
 * user answered only later. True when the transcript has changed.
 */
export function checkpointInterruptedPiToolResult(
  result: InterruptedToolResult,
  context: PiTranscriptContext,
): boolean {
  return recordToolResult(openPiTranscript(result.sessionId, context), result);
}

/** Records the result in a transcript that is open already. */
export function recordToolResult(transcript: SessionManager, recovered: InterruptedToolResult): boolean {
  const branch = messagesIn(transcript.activeBranch());
  const stored = branch.map(({ message }) => message).find((message) => isResultOf(message, [recovered.toolCallId]));
  if (stored) {
    assertSameResult(stored, recovered);
    return false;
  }
  // The conversation may have gone on since the call. The model finds the result also behind what was said then, and a
  // branch at the call would hide that from it.
  const isInBranch = findCall(branch, recovered) !== undefined;
  const lostCall = isInBranch ? undefined : findCall(messagesIn(transcript.entries()), recovered);
  if (lostCall) {
    warn('Re-anchoring PI transcript at historical Tool Call', recovered, 'historical_transcript_branch');
    transcript.branchAt(lastResultAfter(transcript, lostCall).id);
  } else if (!isInBranch) {
    if (!recovered.repairBranch) throw new Error('PI transcript has no Tool Call to recover');
    const isNew = recordHostRecovery(transcript, branch, recovered);
    if (isNew) {
      warn(
        'Recovering missing PI transcript Tool Call from durable receipt',
        recovered,
        'durable_receipt_host_message',
      );
    }
    return isNew;
  }
  transcript.appendMessage(toolResultOf(recovered));
  return true;
}

export function messagesIn(entries: readonly TranscriptEntry[]): TranscriptMessage[] {
  return entries.filter((entry) => entry.type === 'message');
}

function isResultOf(
  message: TranscriptMessage['message'],
  toolCallIds: readonly string[],
): message is ToolResultMessage {
  return message.role === 'toolResult' && toolCallIds.includes(message.toolCallId);
}

/** What is written once stays: two results for one call would let the model believe either. */
function assertSameResult(stored: ToolResultMessage, recovered: InterruptedToolResult): void {
  const found = agreement(withoutNews(stored), recovered);
  if (!found) throw new Error('PI transcript Tool Result identity is already bound to a different result');
  if (found === 'legacy') {
    warn('Reusing PI Tool Result with legacy normalized Asset identities', recovered, 'legacy_normalized_tool_result');
  }
}

function findCall(
  messages: readonly TranscriptMessage[],
  { toolCallId, toolName }: InterruptedToolResult,
): TranscriptMessage | undefined {
  return messages.find(({ message }) =>
    toolCallsOf(message).some(({ id, name }) => id === toolCallId && name === toolName),
  );
}

/** Where the turn of the call ends so far. A branch there keeps the results that its other calls have. */
function lastResultAfter(transcript: SessionManager, call: TranscriptMessage): TranscriptMessage {
  const siblings = toolCallsOf(call.message).map(({ id }) => id);
  const results = messagesIn(transcript.entries()).filter(({ message }) => isResultOf(message, siblings));
  let last = call;
  for (
    let next: TranscriptMessage | undefined = call;
    next;
    next = results.find(({ parentId }) => parentId === last.id)
  ) {
    last = next;
  }
  return last;
}

export function warn(
  what: string,
  { sessionId, runId, toolCallId, toolName }: InterruptedToolResult,
  recoveryPath: string,
): void {
  console.warn(`[Agent Runtime] ${what}`, { sessionId, runId, toolCallId, toolName, recoveryPath });
}

/** Tells the model of a result whose call the transcript has lost. False when it has been told already. */
function recordHostRecovery(
  transcript: SessionManager,
  messages: readonly TranscriptMessage[],
  recovered: InterruptedToolResult,
): boolean {
  const { toolCallId, toolName, toolInput = null, isError } = recovered;
  const identity = { schema: 'ambrel.pi-tool-recovery.v1', toolCallId };
  const block = {
    ...identity,
    toolName,
    input: toolInput,
    status: isError ? 'failed' : 'completed',
    result: resultValue(recovered.result) ?? null,
    instruction: 'The Host recovered this result from a durable receipt. Do not repeat the Tool side effect.',
  };
  const text = promptBlock('HOST_TOOL_RECOVERY', [promptJson(block)]);
  // The first members of the block as they stand in it.
  const beginning = JSON.stringify(identity).slice(1, -1);
  const told = messages
    .filter(({ message }) => message.role === 'user')
    .map(({ message }) => messageText(message))
    .find((content) => content.includes(beginning));
  if (told === text) return false;
  if (told !== undefined) {
    throw new Error('PI transcript Host recovery identity is already bound to a different result');
  }
  transcript.appendMessage({ role: 'user', content: text, timestamp: Date.now() });
  return true;
}
