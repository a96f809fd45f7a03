import { messageText, type SessionManager, type TranscriptMessage } from '../../../packages/agent-loop/index.js';
import { promptBlock, promptJson } from '../../modules/vevavi-agent/prompt-block.js';
import { type InterruptedToolResult, resultValue } from './recovered-tool-result.js';

/** Tells the model of a result whose call the transcript has lost. False when it has been told already. */
export function recordHostRecovery(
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
