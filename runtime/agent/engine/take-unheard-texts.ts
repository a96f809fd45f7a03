import { agentRunProjectsToConversation } from '../../modules/agent-execution/domain/agent-run.js';
import type { Services } from '../../store/store-services.js';
import { messagesIn } from '../transcripts/checkpoint-interrupted-pi-tool-result.js';
import { findPiTranscript, type PiTranscriptContext } from '../transcripts/open-pi-transcript.js';
import { activeRunBySession } from './active-pi-runs.js';
import { isAmong } from './note-heard-texts.js';
import { ownWords } from './run-instructions.js';

type StoppedRunContext = PiTranscriptContext & { services: Services<'agentInputs' | 'agentRunReads'> };

/**
 * What the user had added to a run that they have stopped, and no agent has heard. It must not come up with the next task,
 * so the user gets it back.
 */
export function takeUnheardTexts(run: { sessionId: string; runId: string }, context: StoppedRunContext): string[] {
  const { sessionId, runId } = run;
  const { agentInputs, agentRunReads } = context.services;
  const inputs = agentInputs.listAll(runId);
  if (inputs.length === 0 || !agentRunProjectsToConversation(agentRunReads.get(runId)?.vevaviNodeId)) return [];
  const transcript = findPiTranscript(sessionId, context);
  // An agent at work sets aside by itself what it has not heard.
  if (!activeRunBySession.has(sessionId)) transcript?.withdrawSteering();
  const said = messagesIn(transcript?.activeBranch() ?? []).flatMap(({ message }) =>
    message.role === 'user' ? [message] : [],
  );
  return inputs
    .filter(({ content, createdAt }) => !isAmong(said, content, createdAt))
    .map(({ content }) => ownWords(content).trim());
}
