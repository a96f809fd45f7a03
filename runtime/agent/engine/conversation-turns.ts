import type { PiRunContext } from '../tools/pi-run-context.js';
import { conversationTaskActive, piSessionReleased } from './active-pi-runs.js';
import { settleOrAbort, settlesWithin } from './settle-or-abort.js';

interface Turn {
  /** The card for which the run works. Other runs answer in the conversation. */
  vevaviNodeId?: string;
  ended: Promise<void>;
}

/** The runs of this process that work in a conversation or wait for that, in their order. */
const turnsBySession = new Map<string, Turn[]>();

/** How long a new run waits for an agent that the user has just stopped. */
const releasePatienceMs = 3_000;

/** What the user says while the conversation has a task belongs to that one. */
export async function requireNoConversationTask(sessionId: string): Promise<void> {
  await settlesWithin(piSessionReleased(sessionId), releasePatienceMs);
  const turns = turnsBySession.get(sessionId) ?? [];
  if (turns.some(({ vevaviNodeId }) => vevaviNodeId === undefined)) throw conversationTaskActive();
}

/**
 * Agents write into one transcript. So a text for a card waits for the answer in the conversation, and the other way round.
 * Answers nothing when the run was stopped before its turn.
 */
export async function inTurn<T>(
  { sessionId, nodeWork, signal }: Pick<PiRunContext, 'sessionId' | 'nodeWork' | 'signal'>,
  work: () => Promise<T>,
): Promise<T | undefined> {
  const turns = turnsBySession.get(sessionId) ?? [];
  turnsBySession.set(sessionId, turns);
  let end = () => {};
  const ended = new Promise<void>((resolve) => {
    end = resolve;
  });
  const turn: Turn = { vevaviNodeId: nodeWork?.targetNodeId, ended };
  const earlier = turns.map((other) => other.ended);
  turns.push(turn);
  try {
    if (earlier.length > 0) {
      const turnComes = Promise.all(earlier).then(() => settlesWithin(piSessionReleased(sessionId), releasePatienceMs));
      if ((await settleOrAbort(turnComes, signal)).status === 'aborted') return undefined;
    }
    return await work();
  } finally {
    turns.splice(turns.indexOf(turn), 1);
    if (turns.length === 0) turnsBySession.delete(sessionId);
    end();
  }
}
