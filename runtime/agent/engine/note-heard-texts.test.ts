/*
 * Checks that a text already in the transcript is struck from what the agent still has to be told,
 * while the rest stays waiting.
 */
import { expect, it } from 'vitest';
import { openInterruptedRun } from '../transcripts/recovery-fixture.js';
import { question } from '../transcripts/transcript-fixture.js';
import { noteHeardTexts } from './note-heard-texts.js';
import { findUnheardTask, keepUnheardTask } from './unheard-task.js';

it('tells the agent again only what a crash has kept from its transcript', () => {
  // An earlier task was the same.
  const { run, runId, sessionId, context, services, transcript } = openInterruptedRun({
    messages: [question('Draw a cat'), question('Make it red')],
  });
  const unheard = () => [
    findUnheardTask(runId, services)?.message,
    ...services.agentInputs.listQueued(runId).map(({ content }) => content),
  ];
  const say = (content: string) => ({ role: 'user', content, timestamp: Date.now() }) as const;
  keepUnheardTask(runId, { userText: 'Draw a cat', message: 'Draw a cat' }, services);
  for (const userText of ['Make it red', 'red']) services.agentInputs.queue({ runId, sessionId, userText });

  noteHeardTexts(run, context);
  // The fixture holds the same words, but from before this run, so they do not count and nothing
  // is struck.
  expect(unheard()).toEqual(['Draw a cat', 'Make it red', 'red']);
  // The extra line after the task does not hinder the match, since whole lines are compared.
  transcript.appendMessage(say('Draw a cat\n\n[AMBREL_SESSION_TITLE_REQUEST]'));
  transcript.appendSteering(say('Make it red'));
  noteHeardTexts(run, context);
  // `red` occurs only inside the line `Make it red`, so it stays queued.
  expect(unheard()).toEqual([undefined, 'red']);
});
