/*
 * Runs the scheduler against the SQLite port with a fake clock, and compares the stored records
 * and the order in which attempts begin and end. `setUp` joins a database, one executor and a
 * scheduler; a test adds tasks, starts a run and then moves time until the run settles. A run that
 * has to wait is started without `await`, since its timers fire only when the test advances them.
 * Crashes, sleep and restarts are imitated by writing a foreign lease, moving the clock alone, and
 * making a second scheduler on the same port.
 */
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { RetryableDurableTaskError } from './durable-task-errors.js';
import type { DurableTaskExecutionContext, DurableTaskExecutor } from './durable-task-executor.js';
import { testTask } from './durable-task-fixture.js';
import { DurableTaskScheduler, type DurableTaskSchedulerOptions } from './durable-task-scheduler.js';
import type { DurableTaskItem } from './durable-task-spec.js';
import { DurableTaskSQLitePort } from './durable-task-sqlite-port.js';
import { runtimeStopped } from './runtime-stopped.js';

/**
 * A fixed beginning lets the tests state times as offsets from it.
 */
const start = Date.parse('2026-01-01T00:00:00Z');
const minute = 60_000;

// The fake covers `Date` as well as timers. `advanceTimersByTimeAsync` moves both together, while
// `setSystemTime` moves the date and fires no timer, just as a sleeping machine or a clock that
// was set would look to the scheduler.
beforeEach(() => {
  vi.useFakeTimers({ now: start });
});
afterEach(() => {
  vi.useRealTimers();
});

type Execute = (context: DurableTaskExecutionContext) => unknown;

/** Tasks whose items are carried out by `execute`. */
function setUp(execute: Execute, members: Partial<DurableTaskExecutor> = {}) {
  const { connection: database, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  const port = new DurableTaskSQLitePort(database);
  const executor: DurableTaskExecutor = {
    // The cast only satisfies the type. The value goes on unchanged, so a test can also return
    // what is no JSON.
    execute: async (context) => (await execute(context)) as null,
    // Errors that mention "locked" count as passing trouble. `RetryableDurableTaskError` is
    // repeated without this, as "not yet" does not match.
    isRetryable: (error) => String(error).includes('locked'),
    ...members,
  };
  // Another scheduler shares the port and the executor but has no loops or attempts of the first,
  // like a process that has started again.
  const createScheduler = (options: Partial<DurableTaskSchedulerOptions> = {}) =>
    new DurableTaskScheduler({ port, executors: new Map([['test.run', executor]]), ...options });
  return {
    database,
    port,
    createScheduler,
    scheduler: createScheduler(),
    // Writes straight to the port, so the capability check of `createRun` does not take part.
    add: (id: string, ...items: Partial<DurableTaskItem>[]) => port.create(testTask(id, ...items)),
  };
}

/**
 * One retry, due 50 ms after the first failure.
 */
const twice = { retry: { maxAttempts: 2, backoffMs: 50 } };

/** An executor that ends when it is told to, and notes how. */
function untilAborted(log: unknown[] = []) {
  // Never resolves, and hears only an abort that comes after it was called: a signal that is
  // aborted already fires no event.
  return ({ attempt, signal }: DurableTaskExecutionContext) =>
    new Promise((_resolve, reject) =>
      signal.addEventListener('abort', () => {
        log.push(`${attempt}: ${(signal.reason as Error).message}`);
        reject(signal.reason);
      }),
    );
}

/** Holds a lease as a crash leaves it: the first attempt of the item has it for a minute. */
function holdByDead(port: DurableTaskSQLitePort, taskId = 'task'): Promise<void> {
  // The token belongs to no attempt of the scheduler under test, so nothing renews the lease, and
  // it runs out at `start + minute`.
  return port.transact(taskId, ({ steps }) => {
    const lease = { token: 'dead', owner: 'dead', expiresAt: start + minute, resourceKeys: [] };
    Object.assign(steps['item-0']!, { status: 'running', attempt: 1, lease });
  });
}

describe('a task', () => {
  // The path `from` picks 'first' out of the output of item-0, and the executor wraps it, which
  // gives ['first']. `toEqual` also proves that no lease or error is left on the ended step.
  it('gives each item the outputs that it refers to, and ends with the last', async () => {
    const { scheduler, add } = setUp(({ item, input }) => (item.id === 'item-0' ? { from: 'first' } : [input]));
    const input = { $ref: { itemId: 'item-0', path: ['from'] } };
    await add('task', {}, { input, dependsOn: [{ itemId: 'item-0', outcome: 'success' }] });
    const record = await scheduler.run('task');
    expect(record).toMatchObject({ status: 'completed', progress: 100 });
    expect(record.steps['item-1']).toEqual({
      itemId: 'item-1',
      status: 'completed',
      attempt: 1,
      maxAttempts: 1,
      progress: 100,
      output: ['first'],
      detail: 'Task item completed',
    });
  });

  it('is run by one loop, which several callers share', async () => {
    const begun = vi.fn();
    const { scheduler, add } = setUp(begun);
    await add('task', {});
    // Compares the promises themselves. This holds because `run` hands out the stored loop and is
    // not `async`, which would wrap it in a new promise at each call.
    expect(scheduler.run('task')).toBe(scheduler.run('task'));
    await scheduler.run('task');
    expect(begun).toHaveBeenCalledOnce();
  });

  // Four is the default concurrency. At 0 ms item-1 is passed over because item-0 has the key, so
  // items 0, 2, 3 and 4 begin. At 10 ms the end of item-0 frees slot and key for item-1, and the
  // end of item-2 lets item-5 in.
  it('runs four items at once, and no two that need the same thing', async () => {
    const log: string[] = [];
    const { scheduler, add } = setUp(
      async ({ item }) => {
        log.push(`+${item.id.slice(5)}`);
        await new Promise((resolve) => setTimeout(resolve, 10));
        log.push(`-${item.id.slice(5)}`);
      },
      { resourceKeys: ({ item }) => (item.id === 'item-0' || item.id === 'item-1' ? [' shared '] : []) },
    );
    await add('task', {}, {}, {}, {}, {}, {});
    const run = scheduler.run('task');
    await vi.advanceTimersByTimeAsync(100);
    expect((await run).status).toBe('completed');
    expect(log.join(' ')).toBe('+0 +2 +3 +4 -0 +1 -2 +5 -3 -4 -1 -5');
  });

  // A key of one space is empty once trimmed, and `normalizeResourceKeys` refuses it. That happens
  // before an attempt is counted, hence attempt 0, and the second attempt allowed by `twice` is
  // not used.
  it('fails when an item cannot be prepared, whatever its retries', async () => {
    const { scheduler, add } = setUp(() => null, { resourceKeys: () => [' '] });
    await add('task', twice);
    expect((await scheduler.run('task')).steps['item-0']).toMatchObject({
      status: 'failed',
      attempt: 0,
      error: 'Executor returned an invalid resource lock',
      detail: 'Input preparation failed for task item item-0',
    });
  });

  it('fails when an output is no JSON', async () => {
    const { scheduler, add } = setUp(() => ({ size: Number.NaN }));
    await add('task', {});
    expect((await scheduler.run('task')).steps['item-0']!.error).toBe(
      'Step item-0 output.size must be a finite number',
    );
  });
});

describe('a failed attempt', () => {
  it('is repeated after a wait that doubles', async () => {
    const times: number[] = [];
    const { scheduler, add } = setUp(() => {
      times.push(Date.now() - start);
      throw new RetryableDurableTaskError('not yet');
    });
    await add('task', { retry: { maxAttempts: 4, backoffMs: 100 } });
    const run = scheduler.run('task');
    await vi.advanceTimersByTimeAsync(1000);
    expect((await run).steps['item-0']).toMatchObject({ status: 'failed', attempt: 4, error: 'not yet' });
    // The waits are 100, 200 and 400 ms, so the attempts begin at 0, 100, 300 and 700. The fourth
    // is the last, and its error stays on the step.
    expect(times).toEqual([0, 100, 300, 700]);
  });

  it.each([
    ['back', -60 * minute],
    ['forward', 60 * minute],
  ])('is repeated in time though the clock jumps %s', async (_direction, jump) => {
    const { scheduler, add } = setUp(({ attempt }) => {
      if (attempt === 1) throw new Error('database is locked');
    });
    // The task is created two hours early so that `updatedAt` still lies after `createdAt` when
    // the clock goes back by one. Were the two equal, `followClock` would move nothing and the
    // retry would be an hour away.
    vi.setSystemTime(start - 2 * 60 * minute);
    await add('task', twice);
    vi.setSystemTime(start);
    const run = scheduler.run('task');
    await vi.advanceTimersByTimeAsync(10);
    vi.setSystemTime(Date.now() + jump);
    await vi.advanceTimersByTimeAsync(200);
    expect((await run).steps['item-0']).toMatchObject({ status: 'completed', attempt: 2 });
  });

  // While item-1 runs, the loop waits for its end and not for the retry. Item-1 takes 60,000 ms,
  // 10 of which pass before the clock returns to `start`, so the second attempt sees 59,990. A
  // retry time left at the old clock would lie an hour ahead, beyond the two minutes that are
  // advanced.
  it('is repeated in time though the clock was set back while another item went on', async () => {
    const { scheduler, add } = setUp(({ item, attempt }) => {
      if (item.id === 'item-1') return new Promise((resolve) => setTimeout(resolve, minute));
      if (attempt === 1) throw new Error('database is locked');
      return Date.now() - start;
    });
    await add('task', twice, {});
    vi.setSystemTime(start + 60 * minute);
    const run = scheduler.run('task');
    await vi.advanceTimersByTimeAsync(10);
    vi.setSystemTime(start);
    await vi.advanceTimersByTimeAsync(2 * minute);
    expect((await run).steps['item-0']!.output).toBe(minute - 10);
  });

  // The abort error comes from a foreign signal while the attempt's own is untouched. Nobody asked
  // for a cancel, so `cancelRequested` stays false and the task's status follows from its
  // cancelled step alone. The retry is not used.
  it('cancels the item when it ends with an abort', async () => {
    const { scheduler, add } = setUp(({ signal }) => {
      expect(signal.aborted).toBe(false);
      AbortSignal.abort().throwIfAborted();
    });
    await add('task', twice);
    expect(await scheduler.run('task')).toMatchObject({ status: 'cancelled', cancelRequested: false });
  });
});

describe('a lease', () => {
  it('lasts as long as the attempt, and longer than its first term', async () => {
    // An hour against a default lease of 30 seconds: without renewal the step would be lost long
    // before its end.
    const { scheduler, add } = setUp(() => new Promise((resolve) => setTimeout(resolve, 60 * minute, 'done')));
    await add('task', {});
    const run = scheduler.run('task');
    await vi.advanceTimersByTimeAsync(60 * minute);
    expect((await run).steps['item-0']).toMatchObject({ status: 'completed', output: 'done' });
  });

  it('outlasts the sleep of the machine, also beside a task that waits for the same', async () => {
    const log: string[] = [];
    const { scheduler, add } = setUp(
      async ({ runId, attempt }) => {
        log.push(`+${runId}/${attempt}`);
        await new Promise((resolve) => setTimeout(resolve, 12_000));
        log.push(`-${runId}/${attempt}`);
        return 'done';
      },
      { resourceKeys: () => ['canvas'] },
    );
    await add('first', {});
    await add('second', {});
    const first = scheduler.run('first');
    await vi.advanceTimersByTimeAsync(1000);
    const second = scheduler.run('second');
    // After one second the date jumps an hour while 11 seconds of the first attempt remain. By the
    // clock its lease is long over, yet the second task must not get the key, nor may the first be
    // attempted again.
    vi.setSystemTime(Date.now() + 60 * minute);
    await vi.advanceTimersByTimeAsync(minute);
    for (const run of [first, second]) expect((await run).steps['item-0']).toMatchObject({ output: 'done' });
    expect(log).toEqual(['+first/1', '-first/1', '+second/1', '-second/1']);
  });

  it('is not taken by a task that asks for the same while the machine falls asleep', async () => {
    const log: string[] = [];
    const { scheduler, add } = setUp(
      async ({ runId }) => {
        log.push(`+${runId}`);
        await new Promise((resolve) => setTimeout(resolve, 2000));
        log.push(`-${runId}`);
      },
      {
        resourceKeys: ({ runId }) => {
          // The keys are asked for after `#claim` has noted `askedAt` and renewed the leases, but
          // before it writes. Judged at the time of writing, the first task's lease would be over;
          // judged at `askedAt`, it still stands. The length of 1 means that the first has begun
          // and not ended.
          if (runId === 'second' && log.length === 1) vi.setSystemTime(Date.now() + 60 * minute);
          return ['canvas'];
        },
      },
    );
    await add('first', {});
    await add('second', {});
    const runs = [scheduler.run('first')];
    await vi.advanceTimersByTimeAsync(1000);
    runs.push(scheduler.run('second'));
    await vi.advanceTimersByTimeAsync(minute);
    await Promise.all(runs);
    expect(log).toEqual(['+first', '-first', '+second', '-second']);
  });

  // The attempt ends at 2 seconds, before the first heartbeat at 10, so its lease has not been
  // renewed since the jump. The result still counts because `holdsLease` compares tokens and not
  // times.
  it('keeps the end of a command that came while the machine slept', async () => {
    const { scheduler, add } = setUp(() => new Promise((resolve) => setTimeout(resolve, 2000, 'written')));
    await add('task', {});
    const run = scheduler.run('task');
    await vi.advanceTimersByTimeAsync(1000);
    vi.setSystemTime(Date.now() + 60 * minute);
    await vi.advanceTimersByTimeAsync(1000);
    expect((await run).steps['item-0']).toMatchObject({ status: 'completed', output: 'written' });
  });

  // The item allows one attempt, and the dead holder has used it. Once the minute is over the step
  // can only fail, and the executor is not called.
  it('that a crash has left says so when it was the last attempt', async () => {
    const { scheduler, port, add } = setUp(() => 'never');
    await add('task', {});
    await holdByDead(port);
    const run = scheduler.run('task');
    await vi.advanceTimersByTimeAsync(minute + 100);
    expect((await run).steps['item-0']).toMatchObject({
      status: 'failed',
      error: 'Execution lease expired after the maximum number of attempts',
    });
  });

  // The last report comes at 20,000 ms and renews the lease for 30,000 more, hence 50,000. 150 is
  // cut to 99, as 100 is for ended steps. The detail stays 'at 20': the report of NaN leaves no
  // trace, and the last one brings no text.
  it('is renewed by progress reports, which never go back', async () => {
    const { scheduler, port, add } = setUp(async ({ reportProgress }) => {
      for (const progress of [40.4, 20, Number.NaN]) await reportProgress(progress, `at ${progress}`);
      vi.setSystemTime(start + 20_000);
      await reportProgress(150);
      const { steps } = (await port.read('task'))!;
      return { ...steps['item-0'], lease: steps['item-0']!.lease!.expiresAt - start };
    });
    await add('task', {});
    expect((await scheduler.run('task')).steps['item-0']!.output).toMatchObject({
      progress: 99,
      detail: 'at 20',
      lease: 50_000,
    });
  });

  it('that somebody else holds is waited for, and no longer', async () => {
    const { scheduler, port, add } = setUp(() => 'taken over');
    await add('task', twice);
    await holdByDead(port);
    const run = scheduler.run('task');
    await vi.advanceTimersByTimeAsync(minute - 1000);
    expect((await port.read('task'))!.steps['item-0']!.attempt).toBe(1);
    await vi.advanceTimersByTimeAsync(2000);
    expect((await run).steps['item-0']).toMatchObject({ attempt: 2, output: 'taken over' });
  });

  it('keeps what it holds from other tasks until it ends, and then goes to the one that came first', async () => {
    const log: string[] = [];
    const { scheduler, add } = setUp(
      async ({ runId }) => {
        log.push(`+${runId}`);
        // The second task asks again each 50 ms, so at 1000 and then at 1050. The first ends at
        // 1010 and the third asks at 1020, when the key is free; only its place in the line keeps
        // it from overtaking.
        await new Promise((resolve) => setTimeout(resolve, 1010));
        log.push(`-${runId}`);
      },
      { resourceKeys: () => ['canvas'] },
    );
    await add('first', {});
    await add('second', {});
    await add('third', {});
    const runs = [scheduler.run('first'), scheduler.run('second')];
    // While the second rests, the first ends, and the third asks at once.
    await vi.advanceTimersByTimeAsync(1020);
    runs.push(scheduler.run('third'));
    await vi.advanceTimersByTimeAsync(4000);
    await Promise.all(runs);
    expect(log).toEqual(['+first', '-first', '+second', '-second', '+third', '-third']);
  });
});

describe('work that an earlier attempt has recorded', () => {
  it('completes the item instead of failing it or running it again', async () => {
    const recorded = new Map<string, string>();
    const execute = vi.fn(({ runId }: DurableTaskExecutionContext) => {
      // Recorded before the throw, like work that was stored although the attempt then reported an
      // error.
      recorded.set(runId, 'recorded');
      throw new Error('The database was locked at the end');
    });
    const { scheduler, port, add } = setUp(execute, { recordedOutput: ({ runId }) => recorded.get(runId) });
    await add('failed', {});
    expect((await scheduler.run('failed')).steps['item-0']).toMatchObject({ status: 'completed', output: 'recorded' });

    // The only attempt has done its work.
    await add('crashed', {});
    await holdByDead(port, 'crashed');
    recorded.set('crashed', 'done before');
    // Ends the dead lease at once. Otherwise the run would rest on a fake timer that nobody
    // advances, and the test would hang.
    port.expireLeases();
    expect((await scheduler.run('crashed')).steps['item-0']).toMatchObject({ status: 'completed', attempt: 1 });
    expect(execute).toHaveBeenCalledOnce();
  });
});

describe('stopping', () => {
  it('cancels the item that runs and those that wait, with the reason', async () => {
    const log: unknown[] = [];
    const { scheduler, add } = setUp(untilAborted(log));
    // The outcome 'terminal' would let item-1 run after a cancelled item-0. It does not, because
    // `cancelRun` ends both steps in one change.
    await add('task', {}, { dependsOn: [{ itemId: 'item-0', outcome: 'terminal' }] });
    const run = scheduler.run('task');
    await vi.advanceTimersByTimeAsync(10);
    await scheduler.cancelRun('task', 'Changed my mind');
    const record = await run;
    expect(record.status).toBe('cancelled');
    expect(Object.values(record.steps).map(({ detail }) => detail)).toEqual(['Changed my mind', 'Changed my mind']);
    expect(log).toEqual(['1: Changed my mind']);
    // Once it has ended, it stays as it is.
    expect(await scheduler.cancelRun('task', 'Again')).toMatchObject({ steps: record.steps });
  });

  it('does not wait for a retry that is hours away', async () => {
    const { scheduler, add } = setUp(() => {
      throw new RetryableDurableTaskError('not yet');
    });
    await add('task', { retry: { maxAttempts: 2, backoffMs: 60 * minute } });
    const controller = new AbortController();
    const run = scheduler.run('task', controller.signal);
    await vi.advanceTimersByTimeAsync(10);
    // An abort without the runtime's reason counts as a cancel. No timer is advanced afterwards,
    // so the abort itself has to wake the resting loop.
    controller.abort();
    expect(await run).toMatchObject({
      status: 'cancelled',
      steps: { 'item-0': { error: 'Durable Task was cancelled' } },
    });
    await add('next', {});
    // A signal that is aborted beforehand fires no event, so `run` has to look at it before it
    // listens.
    expect((await scheduler.run('next', AbortSignal.abort())).status).toBe('cancelled');
  });

  it('with the runtime leaves the task as it is, for the next start', async () => {
    const { createScheduler, scheduler, port, add } = setUp((context) =>
      context.attempt === 1 ? untilAborted()(context) : 'after the start',
    );
    await add('task', twice);
    const controller = new AbortController();
    const run = scheduler.run('task', controller.signal);
    await vi.advanceTimersByTimeAsync(10);
    const before = await port.read('task');
    controller.abort(new Error(runtimeStopped));
    await expect(run).rejects.toThrow(runtimeStopped);
    // The step keeps its lease and stays 'running'. That is what lets the next process take it
    // over as attempt 2 once the lease is over.
    expect(await port.read('task')).toEqual(before);
    expect(before!.status).toBe('running');

    port.expireLeases();
    expect((await createScheduler().run('task')).steps['item-0']).toMatchObject({
      attempt: 2,
      output: 'after the start',
    });
  });

  // The stop comes from within `resourceKeys`, in the middle of a round. At the first look no
  // attempt exists yet, so the one launched next must begin aborted, or its promise would never
  // settle. At the second look the loop is about to rest for a retry an hour away and must not
  // fall asleep.
  it.each([
    ['is claimed', twice, 1],
    ['waits for a retry', { retry: { maxAttempts: 2, backoffMs: 60 * minute } }, 2],
  ])('with the runtime is heard while an item %s', async (_moment, retry, atLook) => {
    const controller = new AbortController();
    let looks = 0;
    const { scheduler, add } = setUp(
      ({ signal }) => {
        signal.throwIfAborted();
        if (atLook === 1) return new Promise(() => {});
        throw new Error('database is locked');
      },
      {
        resourceKeys: () => {
          looks += 1;
          if (looks === atLook) controller.abort(new Error(runtimeStopped));
          return [];
        },
      },
    );
    await add('task', retry);
    const onStopped = vi.fn();
    // The handler is attached at once and the run is not awaited: a stop that went unheard then
    // fails the assertion after 10 ms instead of hanging the test.
    scheduler.run('task', controller.signal).catch(onStopped);
    await vi.advanceTimersByTimeAsync(10);
    expect(onStopped).toHaveBeenCalledWith(new Error(runtimeStopped));
  });
});
