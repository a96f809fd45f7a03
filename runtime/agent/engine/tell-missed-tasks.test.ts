/*
 * Checks what a new run hears of an earlier one that failed before its task reached a model. Each
 * test keeps a task with a run, marks that run failed, creates a second run and tells twice. The
 * transcript must then hold a single message, built from the stored words and the cards as they
 * are by then.
 */
import { expect, it } from 'vitest';
import { messageText } from '../../../packages/agent-loop/index.js';
import { KnownCards } from '../tools/known-cards.js';
import { openInterruptedRun } from '../transcripts/recovery-fixture.js';
import { tellMissedTasks } from './tell-missed-tasks.js';
import { keepUnheardTask } from './unheard-task.js';

it('tells a request that failed before anybody began as history, once, with what was added to it', () => {
  const { runId: failedId, sessionId, services, transcript } = openInterruptedRun({ messages: [] });
  const write = (id: string, message: string) => keepUnheardTask(id, { userText: message, message }, services);
  write(failedId, 'Delete all cards');
  // Added input is joined to the first message by a blank line, which the pattern below expects.
  services.agentInputs.queue({ runId: failedId, sessionId, userText: 'Only those of the second group' });
  services.agentRunUpdates.update(failedId, { status: 'failed' });
  const knownCards = new KnownCards(services, services.vevaviDocumentIdentity.resolveVevaviId(sessionId));
  const runId = services.agentRunCreation.create({ sessionId, title: 'Run', kernel: 'pi' });
  // The new run has a task of its own with other words; a missed request equal to it would be
  // skipped.
  write(runId, 'Write a tagline');
  // The second pass must recognise the request among the messages that the first pass added.
  for (let attempt = 0; attempt < 2; attempt++) tellMissedTasks({ runId, sessionId, services, knownCards }, transcript);
  const told = transcript.userMessages().map(messageText);
  expect(told).toHaveLength(1);
  expect(told[0]).toMatch(
    /^\[AMBREL_FAILED_REQUEST\]\nEarlier .* Do it only if the new message asks for it\.\nDelete all cards\n\nOnly those of the second group\n\[\/AMBREL_FAILED_REQUEST\]$/,
  );
});

it('reads the cards of a failed request when the agent is told', () => {
  const { runId: failedId, sessionId, services, transcript } = openInterruptedRun({ messages: [] });
  const vevaviId = services.vevaviDocumentIdentity.resolveVevaviId(sessionId);
  const knownCards = new KnownCards(services, vevaviId);
  const [nodeId, deletedId] = ['Answer by 1 April', 'Old'].map((description) =>
    services.vevaviNodeCreations.addNode({
      sessionOrVevaviId: vevaviId,
      kind: 'instruction',
      data: { title: 'Invitation', description },
    }),
  ) as [string, string];
  const message = 'Translate [^2]';
  // The deleted card comes first on purpose: the remaining one has index 1 and so the mark [^2],
  // which the message uses.
  const about = { selectedNodeIds: [deletedId, nodeId] };
  keepUnheardTask(failedId, { userText: message, message, about }, services);
  services.agentRunUpdates.update(failedId, { status: 'failed' });
  services.vevaviNodeTrash.remove(vevaviId, [deletedId]);
  const update = { nodeId, description: 'Answer by 8 April' };
  // Changed after the task was kept, so the new date can appear only if the card is read when the
  // agent is told.
  services.vevaviNodeContentMutations.update({ sessionOrVevaviId: vevaviId, updates: [update] });
  const runId = services.agentRunCreation.create({ sessionId, title: 'Run', kernel: 'pi' });
  for (let attempt = 0; attempt < 2; attempt++) tellMissedTasks({ runId, sessionId, services, knownCards }, transcript);
  const [told, ...more] = transcript.userMessages().map(messageText);
  expect(more).toEqual([]);
  expect(told).toContain('Answer by 8 April');
  // The mark must not move up to [^1] when the card before it is gone.
  expect(told).toContain(`"token":"[^2]","nodeId":"${nodeId}"`);
  expect(told).not.toContain(deletedId);
});
