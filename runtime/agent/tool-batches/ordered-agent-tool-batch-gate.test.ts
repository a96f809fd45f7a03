/*
 * Drives the gate through the middleware and the tool wrapper, over a SQLite store, with a
 * pipeline that starts the later call first. An answer passes the middleware, hands over the input
 * of each call, and only then executes them, so the order in the log of the tools comes from the
 * gate. Gates opened from one setup share the store and the run but no memory, which is how a
 * restart is played. The last two tests call the gate directly.
 */
import { expect, it, vi } from 'vitest';
import { AgentToolBatchItems } from '../../modules/agent-execution/application/agent-tool-batch-items.js';
import { SQLiteAgentToolBatchRepository } from '../../modules/agent-execution/sqlite/sqlite-agent-tool-batch-repository.js';
import { openAgentExecution } from '../../testing/agent-execution-fixture.js';
import {
  createAgentToolBatchMiddleware,
  type GatedTool,
  wrapToolsWithAgentToolBatchGate,
} from './agent-tool-batch-middleware.js';
import { UnsafeParallelVevaviToolBatchError } from './agent-tool-turn.js';
import { OrderedAgentToolBatchGate } from './ordered-agent-tool-batch-gate.js';

const call = (toolName: string, toolCallId = toolName, input: object = {}) => ({
  type: 'tool-call',
  toolCallId,
  toolName,
  input,
});
/**
 * The arranging stands before the looking, so the two calls have to be swapped, while the text
 * between them keeps its place.
 */
const turn = [
  call('vevavi_auto_layout', 'layout'),
  { type: 'text', text: 'I tidy up.' },
  call('vevavi_inspect', 'look'),
];

/** A model pipeline that starts the tools of a turn side by side, and tools that take a moment. */
function setUp(options: { fail?: string; orderedVevaviBatchEnabled?: boolean } = {}) {
  const opened = openAgentExecution();
  const store = new AgentToolBatchItems({
    ...opened,
    toolBatches: new SQLiteAgentToolBatchRepository(opened.database),
    now: () => new Date().toISOString(),
  });
  const runId = opened.startRun();
  const done: string[] = [];
  const tool = (name: string): GatedTool => ({
    async execute(input) {
      done.push(`${name} begins`);
      // Gives way once between the two entries. Without an order, the other tool could write its
      // own beginning in between, and the log would show it.
      await Promise.resolve();
      if (name === options.fail) throw new Error(`${name} is out of order`);
      done.push(`${name} ends`);
      return { name, input };
    },
  });
  const names = ['vevavi_inspect', 'vevavi_auto_layout', 'bash'];
  const openGate = () => {
    const gate = new OrderedAgentToolBatchGate({ store, runId, ...options });
    const shown: unknown[] = [];
    const middleware = createAgentToolBatchMiddleware(gate, async (visible) => void shown.push(visible));
    const tools = wrapToolsWithAgentToolBatchGate(new Map(names.map((name) => [name, tool(name)])), gate);
    return {
      gate,
      shown,
      async answer(content: object[], signal?: AbortSignal) {
        const response = await middleware.wrapGenerate(async () => ({ content, usage: 7 }));
        const calls = response.content.filter(
          (part): part is ReturnType<typeof call> => 'toolName' in (part as object),
        );
        // One after the other and all before the first execution: the batch is stored with the
        // last input, and until then the gate refuses to start a call.
        for (const { toolCallId, toolName, input } of calls) {
          await tools.get(toolName)!.onInputAvailable!({ toolCallId, input });
        }
        // The later one first, as a pipeline may.
        const results = await Promise.allSettled(
          calls
            .toReversed()
            .map(async ({ toolCallId, toolName, input }) =>
              tools.get(toolName)!.execute!(input, { toolCallId, ...(signal && { signal }) }),
            ),
        );
        return { response, results };
      },
    };
  };
  return { ...opened, store, runId, done, openGate };
}

it('lets the canvas be arranged once it has been looked at, and does neither again after a restart', async () => {
  const { openGate, done, store, runId } = setUp();
  const first = openGate();
  const { response, results } = await first.answer(turn);
  expect(response.content.map((part) => (part as { toolCallId?: string }).toolCallId)).toEqual([
    'look',
    undefined,
    'layout',
  ]);
  expect(first.shown).toMatchObject([{ text: 'I tidy up.', toolCalls: [{ toolCallId: 'look' }, {}] }]);
  const order = [
    'vevavi_inspect begins',
    'vevavi_inspect ends',
    'vevavi_auto_layout begins',
    'vevavi_auto_layout ends',
  ];
  expect(done).toEqual(order);
  expect(first.gate.isSettled()).toBe(true);
  expect(store.getActiveAgentToolBatch(runId)).toBeUndefined();

  // This gate has only the store to go by. It finds both items succeeded and gives out their
  // stored output, so the results are equal while the log does not grow.
  expect((await openGate().answer(turn)).results).toEqual(results);
  expect(done).toEqual(order);
});

it('does not arrange what could not be looked at', async () => {
  const { openGate, done } = setUp({ fail: 'vevavi_inspect' });
  const { results } = await openGate().answer(turn);
  // Results stand in the order of starting, the reverse of the turn, so the refused layout comes
  // before the failure that caused it.
  expect(results.map((result) => (result as PromiseRejectedResult).reason.message)).toEqual([
    'Not executed because the preceding call vevavi_inspect failed in the same Tool batch',
    'vevavi_inspect is out of order',
  ]);
  expect(done).toEqual(['vevavi_inspect begins']);
});

it('leaves one call of any other turn, and single calls alone', async () => {
  const { openGate, store, runId } = setUp();
  const { response } = await openGate().answer([call('bash'), call('vevavi_inspect')]);
  expect(response).toEqual({ content: [call('vevavi_inspect')], usage: 7 });
  const single = { content: [call('bash')] };
  const middleware = createAgentToolBatchMiddleware(openGate().gate);
  expect(await middleware.wrapGenerate(async () => single)).toBe(single);
  expect(store.getActiveAgentToolBatch(runId)).toBeUndefined();
});

it('refuses the batch where it is switched off', async () => {
  // With the order switched off, capturing more than one call throws, so the answer is rejected as
  // a whole instead of giving a settled result for each call.
  await expect(setUp({ orderedVevaviBatchEnabled: false }).openGate().answer(turn)).rejects.toThrow(
    UnsafeParallelVevaviToolBatchError,
  );
});

it('keeps a turn until it is settled', async () => {
  const { openGate } = setUp();
  const { gate } = openGate();
  gate.capture(turn);
  await gate.registerInput('look', 'vevavi_inspect', {});
  await expect(gate.beforeExecute({ toolCallId: 'look', toolName: 'vevavi_inspect', input: {} })).rejects.toThrow(
    'was not fully persisted',
  );
  await expect(gate.registerInput('look', 'vevavi_inspect', { other: 1 })).rejects.toThrow('input changed');
  // The name is checked before the input is kept, so this refusal leaves the call free for the
  // right registration that follows.
  await expect(gate.registerInput('layout', 'bash', {})).rejects.toThrow('name does not match');
  await gate.registerInput('layout', 'vevavi_auto_layout', {});
  // The same ids in the same order count as the same turn, and the gate keeps its batch with the
  // inputs. Other ids are refused while the store has the batch as active.
  gate.capture(turn);
  expect(() => gate.capture([call('vevavi_auto_layout'), call('vevavi_inspect')])).toThrow(
    'Previous Tool batch is not finalized',
  );
  await expect(
    gate.beforeExecute({ toolCallId: 'look', toolName: 'vevavi_inspect', input: { other: 1 } }),
  ).rejects.toThrow('identity or input does not match');
});

it('stops waiting with the run, and holds its place while a tool takes long', async () => {
  vi.useFakeTimers();
  try {
    const { openGate, store, runId } = setUp();
    const { gate } = openGate();
    gate.capture(turn);
    await gate.registerInput('look', 'vevavi_inspect', {});
    await gate.registerInput('layout', 'vevavi_auto_layout', {});
    await gate.beforeExecute({ toolCallId: 'look', toolName: 'vevavi_inspect', input: {} });
    const controller = new AbortController();
    const layout = { toolCallId: 'layout', toolName: 'vevavi_auto_layout', input: {}, signal: controller.signal };
    // The expectation is attached before the abort, so the rejection does not go unhandled. The
    // reason given below is a string and no Error, so the gate puts its own message in its place.
    const waiting = expect(gate.beforeExecute(layout)).rejects.toThrow('Tool batch was cancelled');
    controller.abort('enough');
    await waiting;
    // Four times the lease of 30 seconds, bridged by a renewal every 8 seconds, 15 in all. Without
    // them the claim would have run out before the result arrives.
    vi.advanceTimersByTime(120_000);
    gate.complete('look', 'vevavi_inspect', 'seen');
    expect(store.getActiveAgentToolBatch(runId)).toMatchObject({ items: [{ status: 'succeeded' }, {}] });
  } finally {
    vi.useRealTimers();
  }
});
