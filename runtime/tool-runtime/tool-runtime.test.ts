/*
 * Runs the three fixture tools from stored task to final receipt and checks what task, receipt,
 * events and notes say at the end. The groups cover calls that end well, calls that fail, and
 * calls that are stopped, cancelled or overtaken by the clock. The clock is faked, so waits pass
 * when a test advances it. Failures are placed through the `at` hook or an adapter's own `invoke`,
 * and an interrupted task is run a second time on the same database.
 */
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { DomainError } from '../kernel/domain-error.js';
import { runtimeStopped } from '../modules/durable-task/runtime-stopped.js';
import { createWorkspaceDatabase } from '../testing/workspace-database.js';
import { toolReceiptId } from './tool-receipt.js';
import { openToolRuntime, type ToolRuntimeFixtureOptions } from './tool-runtime-fixture.js';

const start = Date.parse('2026-01-01T00:00:00Z');

beforeEach(() => {
  vi.useFakeTimers({ now: start });
});
afterEach(() => {
  vi.useRealTimers();
});

function setUp(options?: ToolRuntimeFixtureOptions) {
  const { connection, dispose } = createWorkspaceDatabase();
  // Registered at once, so the database is disposed of even when opening the fixture or the test
  // itself fails.
  onTestFinished(dispose);
  const fixture = openToolRuntime(connection, options);
  // Reads the receipt anew at each call, so a test can look before and after a step. The `!` is
  // only for the compiler: without a receipt this gives undefined, and `events` would throw.
  const receipt = (id: string) => fixture.receipts.get(toolReceiptId(id, 'item-0'))!;
  return { ...fixture, receipt, events: (id: string) => fixture.receipts.listEvents(receipt(id).id) };
}

/**
 * The second attempt is what lets a failed or interrupted task go on, and 50 ms is the wait that
 * the retry test has to step over.
 */
const twice = { retry: { maxAttempts: 2, backoffMs: 50 } };

describe('a tool call', () => {
  it('gives what the tool answers, and journals it without what may not be stored', async () => {
    const { add, run, receipt, events } = setUp();
    const canvas = {
      title: 'See /Users/me/film.mov, C:\\\\film and Bearer abcdefgh1',
      Headers: 'x',
      list: [{ cwd: '/' }, 'a/b'],
    };
    // The caller's answer loses the keys `Headers` and `cwd`, so `{ cwd: '/' }` becomes `{}`, but
    // keeps the title whole. In the receipt the absolute paths and the bearer token in the title
    // are replaced as well, while the relative `a/b` stays.
    const answer = { title: canvas.title, list: [{}, 'a/b'] };
    const clean = { title: 'See [redacted-path] [redacted-path] and [redacted-bearer]', list: [{}, 'a/b'] };
    await add('task', 'test.look', canvas);
    expect(await run('task')).toEqual({ status: 'completed', attempt: 1, output: answer, receipt: 'completed' });
    expect(receipt('task')).toMatchObject({ result: { value: clean }, policyVersion: 'ambrel.local-tool-policy.v2' });
    expect(events('task').map(({ type }) => type)).toEqual([
      'receipt.prepared',
      'receipt.running',
      'receipt.completed',
    ]);
  });

  it('has its effect once, and with it everything that waits for it is complete', async () => {
    const { add, run, notes, receipt } = setUp();
    await add('task', 'test.note', 'a text');
    expect(await run('task')).toEqual({
      status: 'completed',
      attempt: 1,
      output: { noted: 'a text' },
      receipt: 'completed',
    });
    expect(notes()).toEqual(['"a text"']);
    expect(receipt('task').manifest.resourceKeys).toEqual(['a note', 'canvas']);
  });

  it('has succeeded once its receipt is complete, though the tool fails afterwards', async () => {
    const { add, run, executors } = setUp({
      file: '/dev/null',
      // The handler throws after its transition to `completed`, so the tool call fails while its
      // receipt already holds the result.
      at: (moment) => {
        if (moment === 'after the receipt') throw new Error('Could not say so');
      },
    });
    executors.get('test.command')!.recordedOutput = undefined; // The call must know by itself.
    await add('task', 'test.command', 'a line');
    expect(await run('task')).toMatchObject({ status: 'completed', output: 'wrote a line', receipt: 'completed' });
  });

  it('is refused before anything happens when it plans more than it may', async () => {
    // The plan still names a read and a mutation, but the adapter may now only read. The refusal
    // comes before the first attempt, hence attempt 0 and no receipt.
    const { add, run } = setUp({ adapters: { 'test.note': { effectEnvelope: ['vevavi.read'] } } });
    await add('task', 'test.note', 'a text');
    expect(await run('task')).toEqual({
      status: 'failed',
      attempt: 0,
      error: 'Tool Adapter adapter.of.test.note@1 may not plan the effect vevavi.mutate',
      receipt: undefined,
    });
  });
});

describe('a failed tool call', () => {
  it('is repeated when the failure may pass, under the same receipt', async () => {
    let failures = 0;
    const { add, run, receipt, events } = setUp({
      adapters: {
        'test.look': {
          isRetryable: (error) => String(error).includes('EBUSY'),
          invoke: async ({ input }) => {
            // Counts calls, not failures: the first throws, the second checks the receipt and
            // answers.
            failures += 1;
            if (failures === 1) throw new Error('EBUSY: /home/me/file');
            // The second attempt takes over the existing receipt, so both numbers have grown from
            // 1 to 2.
            expect(receipt('task')).toMatchObject({ attempt: 2, fenceGeneration: 2 });
            return { value: input };
          },
        },
      },
    });
    await add('task', 'test.look', 'a question', twice);
    // Not awaited yet, because the retry waits on the faked clock and would never come. At 10 ms
    // the first attempt has failed and the 50 ms wait still runs; 100 ms more takes the clock past
    // it.
    const result = run('task');
    await vi.advanceTimersByTimeAsync(10);
    const error = { code: 'tool_execution_failed', message: 'EBUSY: [redacted-path]', retryable: true };
    expect(receipt('task')).toMatchObject({ phase: 'running', error });
    await vi.advanceTimersByTimeAsync(100);
    expect(await result).toMatchObject({ status: 'completed', attempt: 2, receipt: 'completed' });
    // The error of the first attempt must be gone once the second has succeeded.
    expect(receipt('task')).not.toHaveProperty('error');
    expect(events('task').map(({ type }) => type)).toContain('receipt.resumed');
  });

  // An error with a code of its own keeps that code in the stored failure, while an `AbortError`
  // ends the task as cancelled and not as failed.
  it.each([
    ['failed', new DomainError('canvas_full', 'No room'), '"code":"canvas_full"'],
    ['cancelled', new DOMException('Stopped', 'AbortError'), 'Durable Task was cancelled'],
  ])('ends as %s', async (phase, error, text) => {
    const invoke = async () => {
      throw error;
    };
    const { add, run } = setUp({ adapters: { 'test.look': { invoke } } });
    await add('task', 'test.look', null);
    const end = await run('task');
    expect(end).toMatchObject({ status: phase, receipt: phase });
    expect(end.error).toContain(text);
  });
});

describe('an interrupted tool call', () => {
  /** Stops the runtime at the first attempt, as it does when the application quits, and starts it again. */
  async function interrupt(options: ToolRuntimeFixtureOptions, capability: 'test.look' | 'test.command') {
    const controller = new AbortController();
    const fixture = setUp({
      // Aborts and throws at the first moment reached. When the task is run again the signal is
      // already aborted, so the hook lets it pass.
      at: () => {
        if (!controller.signal.aborted) controller.abort(new Error(runtimeStopped));
        else return;
        throw new Error('Stopped in the middle');
      },
      ...options,
    });
    await fixture.add('task', capability, 'a text', twice);
    await expect(fixture.run('task', controller.signal)).rejects.toThrow(runtimeStopped);
    // Gives up the leases of the stopped run, so the next run can take the item without waiting
    // for them to run out.
    fixture.port.expireLeases();
    return fixture;
  }

  it('is not begun again when nobody can tell whether it has had its effect', async () => {
    const { run, receipt } = await interrupt({ file: '/dev/null' }, 'test.command');
    // The stop came at `before the effect`, so no line was written, but `running` does not tell
    // that apart from a stop after the write. With `recovery: 'manual'` the second attempt
    // therefore leaves the matter to a person.
    expect(receipt('task').phase).toBe('running');
    expect(await run('task')).toEqual({
      status: 'failed',
      attempt: 2,
      error: 'Tool test.command was interrupted and may have taken effect; check that before running it again',
      receipt: 'needs_attention',
    });
  });

  it('is not begun again when its end could not be written down', async () => {
    const { add, run } = setUp({
      file: '/dev/null',
      // The line is in the file and the receipt is not complete. The error counts as one that may
      // pass and a second attempt is allowed, yet the task must end at attempt 1.
      at: (moment) => {
        if (moment === 'after the effect') throw new Error('database is locked');
      },
    });
    await add('task', 'test.command', 'a line', twice);
    const end = await run('task');
    expect(end).toMatchObject({ status: 'failed', attempt: 1, receipt: 'needs_attention' });
    expect(end.error).toContain('may have taken effect');
  });

  it('goes on where it was when the tool can tell what became of it', async () => {
    const stopped = new AbortController();
    // Records the phase and the detail first, then stops the runtime before throwing, so the run
    // ends as stopped and not as a failure of the tool.
    const invoke = vi.fn(async (_invocation, { checkpoint }) => {
      await checkpoint('waiting_external', 'Submitted');
      stopped.abort(new Error(runtimeStopped));
      throw new Error('Stopped');
    });
    const { add, run, port, receipt } = setUp({
      adapters: { 'test.look': { invoke, reconcile: async () => ({ value: 'found again' }) } },
    });
    await add('task', 'test.look', null, twice);
    await expect(run('task', stopped.signal)).rejects.toThrow(runtimeStopped);
    expect(receipt('task').phase).toBe('waiting_external');
    expect((await port.read('task'))!.steps['item-0']!.detail).toBe('Submitted');
    port.expireLeases();
    expect(await run('task')).toMatchObject({ status: 'completed', output: 'found again' });
    // `test.look` may be replayed by its manifest, so this shows that the answer came from
    // `reconcile` and not from a second `invoke`.
    expect(invoke).toHaveBeenCalledOnce();
  });

  it('has its effect once though the machine slept in the middle of it', async () => {
    let sleeps = 1;
    const { add, run, notes } = setUp({
      at: (moment) => {
        // The clock jumps once, between the two fence checks of the note handler; with `sleeps` at
        // 0, later passes leave it alone.
        if (moment !== 'in the middle of the effect' || !sleeps) return;
        sleeps -= 1;
        // Moves the time by 60 seconds without firing the timers due in between, much as a
        // sleeping machine would.
        vi.setSystemTime(start + 60_000);
      },
    });
    await add('task', 'test.note', 'a text', twice);
    expect(await run('task')).toMatchObject({ status: 'completed', attempt: 1, output: { noted: 'a text' } });
    expect(notes()).toHaveLength(1);
  });

  it('has no effect once it was cancelled', async () => {
    const { add, run, scheduler, notes } = setUp({
      at: (moment) => {
        // The hook cannot wait, so what counts is what `cancelRun` does before it first yields;
        // the effect goes on right after.
        if (moment === 'before the effect') void scheduler.cancelRun('task');
      },
    });
    await add('task', 'test.note', 'a text', twice);
    // The task is cancelled and no note is written, but the receipt had already begun its work and
    // ends as `needs_attention`.
    expect(await run('task')).toMatchObject({ status: 'cancelled', receipt: 'needs_attention' });
    expect(notes()).toEqual([]);
  });
});
