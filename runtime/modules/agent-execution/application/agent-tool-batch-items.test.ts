/*
 * Exercises AgentToolBatchItems against a SQLite repository, from storing a batch through
 * claiming, renewing and settling its items. A helper builds the store on a clock that stands
 * still until a test moves it, so leases run out at exact moments. The tests look at both records
 * the store keeps: the batch with its items, and the tool messages in the context of the run.
 */
import { expect, it } from 'vitest';
import type { ToolJson } from '../../../kernel/tool-json.js';
import { openAgentExecution, toolCallMessages } from '../../../testing/agent-execution-fixture.js';
import { SQLiteAgentToolBatchRepository } from '../sqlite/sqlite-agent-tool-batch-repository.js';
import { AgentToolBatchItems } from './agent-tool-batch-items.js';

/**
 * The run begins with one finished call named 'earlier', which serves as a call that a batch may
 * not repeat and as the first entry of results().
 */
function setUp() {
  const opened = openAgentExecution();
  let time = Date.parse(opened.timestamp);
  const store = new AgentToolBatchItems({
    ...opened,
    toolBatches: new SQLiteAgentToolBatchRepository(opened.database),
    // The store reads this clock for its leases, so wait(20_000) moves it by exactly 20 seconds
    // without any real delay.
    now: () => new Date(time).toISOString(),
  });
  const runId = opened.startRun({ messages: toolCallMessages('earlier', {}, 'seen') });
  const claim = (toolCallId: string, claimToken = 'mine') => ({ runId, toolCallId, claimToken });
  return {
    ...opened,
    store,
    runId,
    claim,
    start: (toolCallId: string, claimToken?: string, input: ToolJson = {}) =>
      store.startAgentToolBatchItem({ ...claim(toolCallId, claimToken), toolName: 'look', input }),
    complete: (toolCallId: string, output: ToolJson, claimToken?: string) =>
      store.completeAgentToolBatchItem({ ...claim(toolCallId, claimToken), toolName: 'look', output }),
    fail: (toolCallId: string, error: string, claimToken?: string) =>
      store.failAgentToolBatchItem({ ...claim(toolCallId, claimToken), toolName: 'look', error }),
    wait: (ms: number) => {
      time += ms;
    },
    // Reads the stored context afresh and flattens its tool messages into pairs of call id and
    // output.
    results: () =>
      JSON.parse(opened.runs.getContext(runId)!).messages.flatMap(({ role, content }: Record<string, never[]>) =>
        role === ('tool' as never) ? content!.map(({ toolCallId, output }) => [toolCallId, output]) : [],
      ),
  };
}

/**
 * Ordinals follow the position of the ids: calls('a', 'b') gives ordinals 0 and 1.
 */
const calls = (...ids: string[]) =>
  ids.map((toolCallId, ordinal) => ({ ordinal, toolCallId, toolName: 'look', rawInput: {}, normalizedInput: {} }));

it('carries the calls of a turn out one after the other, and tells the run', () => {
  const { store, runId, start, complete, results } = setUp();
  const { id } = store.prepareAgentToolBatch(runId, calls('a', 'b'));
  expect(() => start('b')).toThrow('is not next in order');
  start('a');
  complete('a', 'one');
  // The same outcome again is accepted quietly, as when an executor repeats its report; a
  // different one on the next line is refused.
  complete('a', 'one');
  expect(() => complete('a', 'another')).toThrow('is succeeded and cannot change');
  // One item has succeeded, yet the same calls still lead to the same id, so the progress made is
  // kept.
  expect(store.prepareAgentToolBatch(runId, calls('a', 'b')).id).toBe(id);
  start('b');
  complete('b', 'two');
  expect(store.getActiveAgentToolBatch(runId)).toBeUndefined();
  expect(store.prepareAgentToolBatch(runId, calls('a', 'b'))).toEqual({
    id,
    status: 'completed',
    items: [
      { toolCallId: 'a', status: 'succeeded', outcome: { type: 'json', value: 'one' } },
      { toolCallId: 'b', status: 'succeeded', outcome: { type: 'json', value: 'two' } },
    ],
  });
  // The first result belongs to the 'earlier' call of setUp.
  expect(results().slice(1)).toEqual([
    ['a', { type: 'json', value: 'one' }],
    ['b', { type: 'json', value: 'two' }],
  ]);
});

it('makes no call behind one that has failed', () => {
  const { store, runId, start, fail, results } = setUp();
  const { id } = store.prepareAgentToolBatch(runId, calls('a', 'b', 'c'));
  start('a');
  fail('a', 'No token=abcdef');
  // The item is cancelled by now, but the order is checked before the item's own status, so the
  // refusal speaks of the order.
  expect(() => start('b')).toThrow('is not next in order');
  expect(store.getAgentToolBatch(id)).toMatchObject({
    status: 'failed',
    items: [{ status: 'failed' }, { status: 'cancelled' }, { status: 'cancelled' }],
  });
  // The cancelled calls get a result as well, since a call without one would count as unfinished
  // and block the next batch.
  const unmade = 'Not executed because the preceding call look failed in the same Tool batch';
  expect(results().map(([, { value }]: [string, { value: string }]) => value)).toEqual([
    'seen',
    'No [redacted]',
    unmade,
    unmade,
  ]);
});

it('belongs to one executor until its lease has run out', () => {
  const { store, runId, claim, start, complete, wait } = setUp();
  store.prepareAgentToolBatch(runId, calls('a', 'b'));
  start('a');
  expect(() => start('a', 'theirs')).toThrow('Another executor already owns the Agent Tool batch item');
  // The lease taken at 0 s lasts until 30 s. Renewed at 20 s it lasts until 50 s, so the other
  // executor is refused at 40 s and gets the item at 60 s.
  wait(20_000);
  expect(store.renewAgentToolBatchItemClaim(claim('a'))).toBe(true);
  wait(20_000);
  expect(() => start('a', 'theirs')).toThrow('Another executor');
  wait(20_000);
  start('a', 'theirs');
  // The item now carries the other token, so the first executor can neither renew nor complete it.
  expect(store.renewAgentToolBatchItemClaim(claim('a'))).toBe(false);
  expect(() => complete('a', 'one')).toThrow('claim has expired or belongs to another executor');
  complete('a', 'one', 'theirs');
});

// Thirteen letters make one call too many, the reversed list has ordinals 1 and 0, and 'earlier'
// stands in the context already.
it.each<[string, ReturnType<typeof calls>]>([
  ['must contain between 2 and 12 calls', calls('a')],
  ['must contain between 2 and 12 calls', calls(...'abcdefghijklm')],
  ['ordinals must be contiguous', calls('a', 'b').toReversed()],
  ['values must be unique', calls('a', 'a')],
  ['repeats an earlier Tool Call', calls('a', 'earlier')],
])('refuses a batch that %s', (problem, batch) => {
  const { store, runId } = setUp();
  expect(() => store.prepareAgentToolBatch(runId, batch)).toThrow(problem);
  expect(store.getActiveAgentToolBatch(runId)).toBeUndefined();
});

it('waits for the batch before it, and for a run that is at work', () => {
  const { store, runId, startRun } = setUp();
  store.prepareAgentToolBatch(runId, calls('a', 'b'));
  expect(() => store.prepareAgentToolBatch(runId, calls('c', 'd'))).toThrow(
    'A different active Agent Tool batch already exists',
  );
  // The status of the run is checked before the batch is looked up, so a queued run is refused
  // even without a batch of its own.
  expect(() => store.prepareAgentToolBatch(startRun({ status: 'queued' }), calls('a', 'b'))).toThrow(
    'Only a running Agent Run',
  );
  // The call 'open' has no result, which is what makes it unfinished.
  const waiting = startRun({ messages: toolCallMessages('open') });
  expect(() => store.prepareAgentToolBatch(waiting, calls('a', 'b'))).toThrow('another Tool Call is unfinished');
});
