import type { AgentSession } from '../../../packages/agent-loop/index.js';
import { DomainError } from '../../kernel/domain-error.js';

const recoveryPrompt = [
  '[AMBREL_EMPTY_RESPONSE_RECOVERY]',
  'The previous model turn returned an empty final message. Do not call Tools or repeat completed actions.',
  'Using only the user request and Tool results already present in this conversation, provide one non-empty, concise, complete final answer.',
  '[/AMBREL_EMPTY_RESPONSE_RECOVERY]',
].join('\n');

/**
 * Settles with the prompt, and throws at once when that cannot be written down. With `toolsOff` the model can only answer in
 * words this once.
 */
export function promptPiSession(session: AgentSession, prompt: string, toolsOff = false): Promise<void> {
  if (!toolsOff) return session.prompt(prompt);
  const toolNames = session.activeToolNames();
  session.setActiveToolNames([]);
  return session.prompt(prompt).finally(() => session.setActiveToolNames(toolNames));
}

/** A model that ends without a word gets one more chance to say what has come of the task. */
export function resolvePiFinalResponse(
  answer: string,
  emptyAnswers: number,
): { answer: string } | { retryPrompt: string; emptyAnswers: number } {
  const finalAnswer = answer.trim();
  if (finalAnswer) return { answer: finalAnswer };
  if (emptyAnswers < 1) return { retryPrompt: recoveryPrompt, emptyAnswers: emptyAnswers + 1 };
  throw new DomainError(
    'agent_answer_empty',
    'The model returned consecutive empty responses, so task completion cannot be confirmed',
  );
}
