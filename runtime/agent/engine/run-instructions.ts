import type { AgentInput } from '../../modules/agent-execution/ports/agent-input-repository.js';

export type QueuedInputs = readonly Pick<AgentInput, 'content'>[];

/** What the user is told whose words were found after an answer, or when the run was about to end with it. */
const closingSentences = {
  duringTask:
    "These are the user's latest instructions added during the current task. Incorporate completed results, then continue under the latest instructions.",
  beforeSettlement:
    "These are the user's latest instructions added before task settlement. Continue processing and verification in the same Agent Session.",
};

/** What the user has said meanwhile, marked as such: the model must not take it for the beginning of another task. */
export function steeringBlock(inputs: QueuedInputs, moment: keyof typeof closingSentences = 'duringTask'): string {
  return ['[USER_STEERING]', joined(inputs), '[/USER_STEERING]', closingSentences[moment]].join('\n');
}

/** The message with which an interrupted run goes on. */
export function resumeInstruction(inputs: QueuedInputs): { message: string } {
  const message =
    joined(inputs) ||
    'Continue the task left unfinished by the previous application interruption. First inspect existing Tool results in the Agent Session and the current Vevavi to avoid repeating side effects.';
  return { message };
}

/** What the user has said in a message that the model hears. */
export function ownWords(message: string): string {
  const [, steering = message] = /\[USER_STEERING\]\n(.*)\n\[\/USER_STEERING\]/s.exec(message) ?? [];
  return steering.replace(applicationBlocks, '');
}

/** What the application has added of cards and materials: those are not the user's words. */
const applicationBlocks = /\[(AMBREL_[A-Z_]+)\].*?\[\/\1\]/gs;

const joined = (inputs: QueuedInputs): string => inputs.map(({ content }) => content).join('\n\n');
