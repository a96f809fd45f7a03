import type { AssistantMessage, Model } from '../../packages/agent-loop/index.js';

/** The message of a call from which no answer came. */
export const failedAssistantMessage = (
  model: Model,
  errorMessage: string,
  stopReason: 'error' | 'aborted' = 'error',
): AssistantMessage => ({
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
  stopReason,
  errorMessage,
  timestamp: Date.now(),
});
