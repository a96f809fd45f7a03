import { errorText } from '../error-text.js';
import type { AssistantMessage } from '../messages.js';
import type { Model } from '../model.js';

let latestTimestamp = 0;

export function newAssistantMessage(model: Model): AssistantMessage {
  // Listeners tell the messages of a conversation apart by their time.
  latestTimestamp = Math.max(Date.now(), latestTimestamp + 1);
  return {
    role: 'assistant',
    content: [],
    api: model.api,
    provider: model.provider,
    model: model.id,
    usage: {
      input: 0,
      output: 0,
      cacheRead: 0,
      cacheWrite: 0,
      totalTokens: 0,
      cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 },
    },
    stopReason: 'stop',
    timestamp: latestTimestamp,
  };
}

/** Ends a message whose call failed or was aborted. */
export function failMessage(message: AssistantMessage, error: unknown, signal?: AbortSignal): 'error' | 'aborted' {
  const reason = signal?.aborted ? 'aborted' : 'error';
  // Calls of a failed answer never run, and their arguments may be cut off.
  message.content = message.content.filter((part) => part.type !== 'toolCall');
  message.stopReason = reason;
  message.errorMessage = reason === 'aborted' ? 'Request aborted' : errorText(error);
  return reason;
}
