import { messageText } from '../../../packages/agent-loop/index.js';
import { parseAgentSessionTitleResponse } from '../../modules/conversation/agent-session-title.js';
import type { Services } from '../../store/store-services.js';
import { findPiTranscript, type PiTranscriptContext } from '../transcripts/open-pi-transcript.js';
import { findUnheardTask } from './unheard-task.js';

type InterruptedRun = PiTranscriptContext & {
  sessionId: string;
  runId: string;
  services: Services<'agentInputs' | 'agentRunReads' | 'agentRunCompletionService'>;
};

/**
 * Ends a run whose agent had ended its work when the application stopped. Told to go on, it would answer once more, and
 * the user would pay for that. False when there is something left to do.
 */
export function completeAnsweredRun(run: InterruptedRun): boolean {
  const { sessionId, runId, services } = run;
  if (findUnheardTask(runId, services) || services.agentInputs.hasQueued(runId)) return false;
  const last = findPiTranscript(sessionId, run)?.finalAnswer();
  // An older one belongs to an earlier task.
  if (!last || last.timestamp < Date.parse(services.agentRunReads.get(runId)!.createdAt)) return false;
  // Since the interruption, the agent may have worked on a card from the same conversation.
  if (services.agentRunReads.hasOtherAt(runId, new Date(last.timestamp).toISOString())) return false;
  const { answer, title } = parseAgentSessionTitleResponse(messageText(last));
  if (!answer) return false;
  return services.agentRunCompletionService.completeAgentRun({
    runId,
    message: answer,
    detail: services.conversationCopy('agent.run.completed'),
    ...(title !== undefined &&
      services.sessionSettings.shouldRefineTitle(sessionId) && { generatedSessionTitle: title }),
  });
}
