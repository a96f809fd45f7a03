/*
 * Checks the state that users are told of an order, once on bare entries and once on a living
 * journal. The table hands `orderStateOf` only the fields that decide, with nobody signed in, so
 * the account plays no part there. The second test takes one order through the journal and asks
 * `orderStateOfCall` again after each step, so its steps build on each other and must keep their
 * order.
 */
import { expect, it } from 'vitest';
import { openAgentRunEndings } from '../testing/agent-run-endings-fixture.js';
import { orderStateOf, orderStateOfCall } from './order-state.js';
import { ProviderExecutionJournal } from './provider-execution-journal.js';
import { noteSignedInAccount } from './signed-in-account.js';

// A failed order is judged by its code, and any code outside the two sets counts as a refusal.
// Equal reasons are told once: `['No', 'No']` becomes `['No']`. `fetchable` needs both a
// recoverable code and a remote id.
it.each<[Partial<Parameters<typeof orderStateOf>[0]>, object]>([
  [{ phase: 'prepared' }, { is: 'unsent' }],
  [{ phase: 'submitting' }, { is: 'ordered' }],
  [{ phase: 'submitting', remoteStatus: 'out_of_reach' }, { is: 'outOfReach' }],
  [{ phase: 'submission_unknown' }, { is: 'uncertain' }],
  [{ phase: 'polling' }, { is: 'atWork' }],
  [{ phase: 'committed' }, { is: 'arrived' }],
  [{ phase: 'cancelled' }, { is: 'givenUp' }],
  [{ phase: 'failed', errorCode: 'submission_not_received' }, { is: 'unsent' }],
  [{ phase: 'failed', errorCode: 'execution_not_found' }, { is: 'expired' }],
  [
    { phase: 'failed', errorCode: 'provider_terminal_failure', result: { reasons: ['No', 'No'] } },
    { is: 'refused', reasons: ['No'] },
  ],
  [
    { phase: 'failed', errorCode: 'ambrel_balance_insufficient' },
    { is: 'refused', reasons: [] },
  ],
  [{ phase: 'needs_attention', errorCode: 'polling_incomplete', externalExecutionId: 'remote' }, { is: 'fetchable' }],
])('tells of %j what has become of it', (order, state) => {
  expect(orderStateOf(order as Parameters<typeof orderStateOf>[0], undefined)).toEqual(state);
});

it('tells a call of its order, also one that only fetches, and another account that it is not theirs', () => {
  const { startRun, toolCalls, toolCallReads, database, sessionId } = openAgentRunEndings();
  noteSignedInAccount(database, 'ada');
  const journal = new ProviderExecutionJournal({ database });
  const callOf = (toolCallId: string, args: string[]) => {
    const runId = startRun({});
    const call = { toolCallId, toolName: 'ambrel.cli.execute', kind: 'creative', input: { args } } as const;
    const { step } = toolCalls.beginAgentToolCall(runId, call);
    return { runId, agentToolCallId: step.id };
  };
  const ordering = callOf('order', ['z-image']);
  // This call gets no entry of its own. It finds the order by `remote-1`, so the id must equal the
  // one recorded below.
  const fetching = callOf('fetch', ['status', 'remote-1']);
  const state = () =>
    [ordering, fetching].map(
      ({ agentToolCallId }) => orderStateOfCall(journal, toolCallReads.get(agentToolCallId)!)?.is,
    );
  expect(state()).toEqual([undefined, undefined]);
  const { id } = journal.createPreparedExecution({
    ...ordering,
    sessionId,
    attempt: 1,
    provider: 'ambrel.cli.z-image',
    capability: 'ambrel.cli.execute',
    input: { args: ['z-image'] },
  });
  journal.claimLease(id, 'me', 60_000);
  journal.beginSubmission(id, 'me');
  // The array is filled from left to right, so the state is read after both notes. Only the first
  // note changes anything.
  expect([journal.noteReach(id, false), journal.noteReach(id, false), state()[0]]).toEqual([true, false, 'outOfReach']);
  journal.recordSubmitted(id, 'me', 'remote-1');
  // `submitted` is also a phase under way, so `ordered` shows that the earlier `out_of_reach` no
  // longer stands.
  expect(state()).toEqual(['ordered', 'ordered']);
  noteSignedInAccount(database, 'ben');
  expect(state()).toEqual(['ofOtherAccount', 'ofOtherAccount']);
  const stopped = callOf('stopped', ['z-image']);
  // Without any entry in the journal, the failed step alone makes it `unsent`.
  toolCalls.failAgentToolCall(stopped.agentToolCallId, 'The user stopped this before it ran.');
  expect(orderStateOfCall(journal, toolCallReads.get(stopped.agentToolCallId)!)).toEqual({ is: 'unsent' });
});
