import type { SessionManager } from '../../../packages/agent-loop/index.js';
import type { PiRunContext } from '../tools/pi-run-context.js';
import { isAmong } from './note-heard-texts.js';
import { findUnheardTask } from './unheard-task.js';

type MissedTasksContext = Pick<PiRunContext, 'runId' | 'sessionId' | 'nodeWork' | 'services'>;

/**
 * A run can fail before any agent hears of its task: nobody was signed in, or the project's folder was away. The user reads
 * what they wrote in the conversation and may only say "Try again", so the next agent is told of it first.
 */
export function tellMissedTasks(
  { runId, sessionId, nodeWork, services }: MissedTasksContext,
  transcript: SessionManager,
): void {
  // Who works on one card is not to begin with something else.
  if (nodeWork) return;
  const task = findUnheardTask(runId, services)?.message;
  for (const { id, createdAt } of services.agentRunReads.listLatestFailed(sessionId)) {
    const missed = findUnheardTask(id, services)?.message;
    // The user may have written the same again.
    if (missed === undefined || missed === task || isAmong(transcript.userMessages(), missed, createdAt)) continue;
    transcript.appendSteering({ role: 'user', content: missed, timestamp: Date.now() });
  }
}
