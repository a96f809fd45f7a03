import { expect, it } from 'vitest';
import { messageText } from '../../../packages/agent-loop/index.js';
import { openInterruptedRun } from '../transcripts/recovery-fixture.js';
import { tellMissedTasks } from './tell-missed-tasks.js';
import { keepUnheardTask } from './unheard-task.js';

it('tells a request that failed before anybody began as history, once, with what was added to it', () => {
  const { runId: failedId, sessionId, services, transcript } = openInterruptedRun({ messages: [] });
  const write = (id: string, message: string) => keepUnheardTask(id, { userText: message, message }, services);
  write(failedId, 'Delete all cards');
  services.agentInputs.queue({ runId: failedId, sessionId, userText: 'Only those of the second group' });
  services.agentRunUpdates.update(failedId, { status: 'failed' });
  const runId = services.agentRunCreation.create({ sessionId, title: 'Run', kernel: 'pi' });
  write(runId, 'Write a tagline');
  for (let attempt = 0; attempt < 2; attempt++) tellMissedTasks({ runId, sessionId, services }, transcript);
  const told = transcript.userMessages().map(messageText);
  expect(told).toHaveLength(1);
  expect(told[0]).toMatch(
    /^\[AMBREL_FAILED_REQUEST\]\nEarlier .* Do it only if the new message asks for it\.\nDelete all cards\n\nOnly those of the second group\n\[\/AMBREL_FAILED_REQUEST\]$/,
  );
});
