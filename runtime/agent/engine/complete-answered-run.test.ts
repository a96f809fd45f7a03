/*
 * Checks when a run that a crash interrupted may be ended with the answer that its transcript
 * already holds. Each case writes to the transcript of an interrupted run first and then asks for
 * completion, so the result depends only on what was written. A refusal must also leave the status
 * and the timeline of the conversation as they were.
 */
import { expect, it } from 'vitest';
import type { SessionManager } from '../../../packages/agent-loop/index.js';
import { openInterruptedRun } from '../transcripts/recovery-fixture.js';
import { answer, question } from '../transcripts/transcript-fixture.js';
import { completeAnsweredRun } from './complete-answered-run.js';

/**
 * An hour ahead, so that what is written with it is later than the creation of the run.
 */
const now = { timestamp: Date.now() + 3_600_000 };

it.each<[string, boolean, (transcript: SessionManager) => unknown]>([
  ['it has answered', true, (transcript) => transcript.appendMessage(answer('A cat', now))],
  ['it has only answered an earlier task', false, () => {}],
  ['it was cut off', false, (transcript) => transcript.appendMessage(answer('A', { ...now, stopReason: 'aborted' }))],
  [
    'the user has said more',
    false,
    (transcript) => {
      transcript.appendSteering({ role: 'user', content: 'Make it red', ...now });
      transcript.appendMessage(answer('A cat', now));
    },
  ],
])('after a crash, a run whose agent is done is not asked again: when %s, %s', (_, isDone, write) => {
  const { run, runId, sessionId, context, services, transcript } = openInterruptedRun({
    messages: [question('Draw a dog'), answer('A dog')],
  });
  write(transcript);
  expect(completeAnsweredRun({ ...run, ...context })).toBe(isDone);
  expect(services.agentRuns.getStatus(runId) === 'completed').toBe(isDone);
  const messages = services.conversationTimeline.listText(sessionId).map(({ content }) => content);
  // Refused runs add no text, so even the earlier answer, A dog, stays out.
  expect(messages).toEqual(isDone ? ['A cat'] : []);
});

it('takes no answer of another run in the same conversation for its own', () => {
  const { run, sessionId, context, services, transcript } = openInterruptedRun({ messages: [question('Draw a dog')] });
  const otherId = services.agentRunCreation.create({ sessionId, title: 'Name the card', kernel: 'pi' });
  // This answer is younger than the interrupted run, so its age does not rule it out. What does is
  // the other run at that time.
  transcript.appendMessage(answer('It is called Rex', { timestamp: Date.now() }));
  services.agentRunCompletionService.completeAgentRun({ runId: otherId, message: 'It is called Rex', detail: 'Done' });
  expect(completeAnsweredRun({ ...run, ...context })).toBe(false);
});
