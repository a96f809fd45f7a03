/*
 * Runs the search for uncertain orders against a journal whose clock the test sets by hand.
 * `lostOrder` brings one order to `submission_unknown` under a tool call that is still open, and
 * queues the answers that the service will give. Each `passAt` moves the clock, runs one pass and
 * returns how many questions have been asked so far, so the expected numbers are running totals
 * and show when a pause held a question back.
 */
import { expect, it, vi } from 'vitest';
import { ProviderExecutionJournal } from '../../providers/provider-execution-journal.js';
import { openAgentRunEndings } from '../../testing/agent-run-endings-fixture.js';
import { createUncertainOrderSearch, type OrderByKey } from './find-uncertain-orders.js';

/** An order that was sent and never answered, and what the service says when it is asked by key. */
function lostOrder(...answers: (OrderByKey | Error)[]) {
  const { startRun, toolCalls, toolCallReads, database, sessionId } = openAgentRunEndings();
  const runId = startRun({});
  const call = { toolCallId: 'call', toolName: 'ambrel_cli', kind: 'creative', input: {} } as const;
  const { step } = toolCalls.beginAgentToolCall(runId, call);
  // Journal and search both read this variable, so leases and pauses run on the same time.
  let time = 0;
  const journal = new ProviderExecutionJournal({ database, now: () => new Date(time).toISOString() });
  const order = { sessionId, runId, agentToolCallId: step.id, attempt: 1, input: { args: ['z-image'] } };
  const { id } = journal.createPreparedExecution({
    ...order,
    provider: 'ambrel.cli.z-image',
    capability: 'ambrel.cli',
  });
  journal.claimLease(id, 'me', 60_000);
  journal.beginSubmission(id, 'me');
  journal.markSubmissionUnknown(id, 'me');
  let questions = 0;
  const onFound = vi.fn();
  const search = createUncertainOrderSearch({
    journal,
    onFound,
    toolCallReads,
    now: () => time,
    async askByKey() {
      questions += 1;
      // An empty queue also gives `undefined`, the answer of a service that could not say.
      const answer = answers.shift();
      if (answer instanceof Error) throw answer;
      return answer;
    },
  });
  return {
    journal,
    onFound,
    sessionId,
    id,
    endCall: () => toolCalls.failAgentToolCall(step.id, 'Uncertain'),
    async passAt(seconds: number) {
      time = seconds * 1_000;
      await search();
      return questions;
    },
  };
}

it('leaves an order to whoever still waits for it, then asks less and less often, and makes it fetchable', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { journal, onFound, sessionId, endCall, passAt } = lostOrder(undefined, new Error('Offline'), {
    executionId: 'remote-1',
  });
  expect(await passAt(1)).toBe(0);
  endCall();
  // The question at 2 s sets a pause of 30 s and the one at 33 s a pause of 60 s, so the next ones
  // are due at 32 s and 93 s.
  expect(await passAt(2)).toBe(1);
  expect(await passAt(20)).toBe(1);
  expect(await passAt(33)).toBe(2);
  expect(await passAt(90)).toBe(2);
  expect(journal.listUndelivered(sessionId)).toEqual([]);
  expect(onFound).not.toHaveBeenCalled();
  expect(await passAt(94)).toBe(3);
  expect(onFound).toHaveBeenCalledOnce();
  expect(journal.listUndelivered(sessionId)).toMatchObject([{ externalExecutionId: 'remote-1' }]);
});

it('frees an order that never arrived, and makes it fetchable when it does so late', async () => {
  const { journal, onFound, sessionId, id, endCall, passAt } = lostOrder('never placed', 'never placed', {
    executionId: 'remote-1',
  });
  endCall();
  await passAt(1);
  expect(journal.get(id)).toMatchObject({ phase: 'failed', errorCode: 'submission_not_received' });
  expect(await passAt(20)).toBe(1);
  // The repeated answer only confirms the miss, so `onFound` stays at one call, and the order is
  // still asked for at 93 s.
  expect(await passAt(32)).toBe(2);
  expect(onFound).toHaveBeenCalledOnce();
  expect(await passAt(93)).toBe(3);
  expect(onFound).toHaveBeenCalledTimes(2);
  expect(journal.listUndelivered(sessionId)).toMatchObject([{ externalExecutionId: 'remote-1' }]);
});

it('believes that an order never arrived when it hears so long after it was sent', async () => {
  const { endCall, passAt } = lostOrder('never placed', 'never placed');
  endCall();
  expect(await passAt(1)).toBe(1);
  expect(await passAt(700)).toBe(2);
  // The pause ended at 760 s, so it is not what keeps the count at 2: the order is no longer
  // listed for a question.
  expect(await passAt(10_000)).toBe(2);
});

it('makes an order fetchable whose call has ended without a word about it', async () => {
  const { journal, sessionId, id, endCall, passAt } = lostOrder();
  // While `me` holds the lease the search cannot claim the order and leaves it as it is; after the
  // release the next pass can.
  journal.claimLease(id, 'me', 60_000);
  journal.reconcileUnknownSubmission(id, 'me', 'remote-1');
  endCall();
  await passAt(1);
  expect(journal.get(id)).toMatchObject({ phase: 'submitted' });
  journal.releaseLease(id, 'me');
  await passAt(2);
  expect(journal.listUndelivered(sessionId)).toMatchObject([{ phase: 'needs_attention' }]);
});
