import { messageText, type UserMessage } from '../../../packages/agent-loop/index.js';
import type { Services } from '../../store/store-services.js';
import { findPiTranscript, type PiTranscriptContext } from '../transcripts/open-pi-transcript.js';
import { findUnheardTask, forgetUnheardTask } from './unheard-task.js';

type HeardTextsContext = PiTranscriptContext & { services: Services<'agentInputs' | 'agentRunReads'> };

/**
 * Finds, before a run goes on, what the agent knows although the database does not say so. The transcript is written
 * first, and after a stop in between the agent would be told the same again, and might do it again.
 */
export function noteHeardTexts(run: { sessionId: string; runId: string }, context: HeardTextsContext): void {
  const { services } = context;
  const { sessionId, runId } = run;
  const task = findUnheardTask(runId, services);
  const inputs = services.agentInputs.listQueued(runId);
  if (!task && inputs.length === 0) return;
  const known = findPiTranscript(sessionId, context)?.userMessages() ?? [];
  const { createdAt } = services.agentRunReads.get(runId)!;
  if (task && isAmong(known, task.message, createdAt)) forgetUnheardTask(runId, services);
  for (const input of inputs) {
    if (isAmong(known, input.content, input.createdAt)) services.agentInputs.markInjected(runId, input.id);
  }
}

/** The user may have said the same in an earlier task, or a word of it as a part of something else. */
export function isAmong(known: readonly UserMessage[], text: string, since: string): boolean {
  return known.some((message) => message.timestamp >= Date.parse(since) && hasLines(messageText(message), text));
}

const hasLines = (text: string, lines: string): boolean => `\n${text}\n`.includes(`\n${lines}\n`);
