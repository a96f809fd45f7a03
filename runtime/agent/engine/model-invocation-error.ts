import type { AssistantMessage } from '../../../packages/agent-loop/index.js';
import type { AgentFailureRef } from '../../../shared/contracts/agent-execution.js';
import { assistantFailure } from '../transcripts/assistant-presentation.js';

/** The model has given no answer, for a reason that the gateway knows better than its text tells. */
export class ModelInvocationError extends Error {
  override readonly name = 'ModelInvocationError';
  readonly failure: AgentFailureRef | undefined;

  constructor(answer: AssistantMessage) {
    super(answer.errorMessage || 'Model invocation failed');
    this.failure = assistantFailure(answer);
  }
}
