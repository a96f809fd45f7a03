import type { AgentFailureRef } from '../contracts/agent-execution.js';
import type { AgentFailureSource } from './agent-error-category.js';
import { examineFailure } from './classify-agent-error.js';

/** The form in which a failure is stored and shown: pages choose its wording anew, in the reader's language. */
export function presentAgentError(value: unknown, source: AgentFailureSource = 'assistant'): AgentFailureRef {
  const { category, detail } = examineFailure(value);
  return detail ? { category, source, detail } : { category, source };
}
