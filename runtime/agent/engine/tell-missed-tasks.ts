import type { SessionManager } from '../../../packages/agent-loop/index.js';
import { promptBlock } from '../../modules/vevavi-agent/prompt-block.js';
import type { PiRunContext } from '../tools/pi-run-context.js';
import { isAmong } from './note-heard-texts.js';
import { taskMessage } from './task-message.js';
import { findUnheardTask } from './unheard-task.js';

type MissedTasksContext = Pick<PiRunContext, 'runId' | 'sessionId' | 'nodeWork' | 'knownCards'> & {
  services: Pick<
    PiRunContext['services'],
    'agentRunReads' | 'agentRuns' | 'agentRunUpdates' | 'agentInputs' | 'sessionSettings' | 'vevaviAgentContext'
  >;
};

/**
 * A run can fail before any agent hears of its task: nobody was signed in, or the project's folder was away. The user reads
 * what they wrote in the conversation and may only say "Try again", so the next agent is told of it first. It is told as
 * what was, with all that was added to the task: an old wish must not come true beside the new one.
 */
export function tellMissedTasks(
  context: MissedTasksContext,
  transcript: Pick<SessionManager, 'userMessages' | 'appendSteering'>,
): void {
  const { runId, sessionId, nodeWork, services } = context;
  // Who works on one card is not to begin with something else.
  if (nodeWork) return;
  const task = findUnheardTask(runId, services)?.message;
  for (const { id, createdAt } of services.agentRunReads.listLatestFailed(sessionId)) {
    const first = findUnheardTask(id, services);
    if (!first) continue;
    const missed = [first.message, ...services.agentInputs.listAll(id).map(({ content }) => content)].join('\n\n');
    // The user may have written the same again.
    if (missed === task || isAmong(transcript.userMessages(), missed, createdAt)) continue;
    const content = promptBlock('AMBREL_FAILED_REQUEST', [failed, taskMessage(context, first, missed)]);
    transcript.appendSteering({ role: 'user', content, timestamp: Date.now() });
  }
}

const failed =
  'Earlier the user wrote the following, and it failed before anybody began. Do it only if the new message asks for it.';
