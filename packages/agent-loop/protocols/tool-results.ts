import { type AgentMessage, type ToolCallContent, type ToolResultMessage, toolCallsOf } from '../messages.js';

/**
 * The conversation as model services accept it: every tool call is followed at once by its one result, in the order of the
 * calls. A transcript may lack a result (the application stopped, a question still waits for the user) or hold it
 * elsewhere; it stays as it is, so that the true result can still be added.
 */
export function pairToolResults(messages: readonly AgentMessage[]): AgentMessage[] {
  const turns: { message: AgentMessage; results: Map<string, ToolResultMessage> }[] = [];
  // Some services number their calls anew in each answer: a result belongs to the latest call of its id.
  const resultsByCall = new Map<string, Map<string, ToolResultMessage>>();
  for (const message of messages) {
    if (message.role === 'toolResult') {
      const results = resultsByCall.get(message.toolCallId);
      if (results && !results.has(message.toolCallId)) results.set(message.toolCallId, message);
      continue;
    }
    const results = new Map<string, ToolResultMessage>();
    for (const call of toolCallsOf(message)) resultsByCall.set(call.id, results);
    turns.push({ message, results });
  }
  return turns.flatMap(({ message, results }) => [
    message,
    ...toolCallsOf(message).map((call) => results.get(call.id) ?? missingResult(call, message)),
  ]);
}

function missingResult(call: ToolCallContent, answer: AgentMessage): ToolResultMessage {
  // Tools run only once an answer is complete.
  const isCutOff = answer.role === 'assistant' && (answer.stopReason === 'aborted' || answer.stopReason === 'error');
  const text = isCutOff
    ? 'This call was never run: the answer was broken off.'
    : 'No result was recorded for this call. It may or may not have taken effect: check the current state before repeating it.';
  return {
    role: 'toolResult',
    toolCallId: call.id,
    toolName: call.name,
    content: [{ type: 'text', text }],
    isError: true,
    timestamp: answer.timestamp,
  };
}
