import { type AssistantMessage, type Model, newAssistantMessage } from '../../packages/agent-loop/index.js';

/** The message of a call from which no answer came. */
export const failedAssistantMessage = (
  model: Model,
  errorMessage: string,
  stopReason: 'error' | 'aborted' = 'error',
): AssistantMessage => ({ ...newAssistantMessage(model), stopReason, errorMessage });
