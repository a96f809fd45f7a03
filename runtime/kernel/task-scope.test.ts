import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { TaskScope } from './task-scope.js';

/**
 * Gives neither deadline nor time-out, so tasks get the five minutes of the scope's default.
 */
const task = { owner: 'test', resourceKey: 'nothing', recovery: 'ephemeral' } as const;
const day = 24 * 60 * 60 * 1000;

/**
 * Hears only an abort that is still to come; with a signal aborted before, it would wait for ever.
 */
const untilAborted = (signal: AbortSignal) =>
  new Promise<never>((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
const forever = () => new Promise<never>(() => {});

beforeEach(() => {
  // Fixes the date as well as the timers; the expected time stamps are derived from it.
  vi.useFakeTimers({ now: new Date('2026-01-01T00:00:00Z') });
});
afterEach(() => {
  vi.useRealTimers();
});

describe('a task', () => {
  it('starts at once, has a numbered id and settles with its value', async () => {
    const scope = new TaskScope({ owner: ' runtime.lifecycle ' });
    let hasStarted = false;
    const first = scope.start(task, async () => {
      hasStarted = true;
      return 'value';
    });
    expect(hasStarted).toBe(true);
    expect([first.id, scope.start(task, forever).id]).toEqual(['runtime.lifecycle:1', 'runtime.lifecycle:2']);
    // The operation has already returned, but its settlement is noted in a microtask, and none has
    // run before the first `await`.
    expect(scope.snapshot().tasks[0]?.settlement).toBe('running');
    await expect(first.result).resolves.toBe('value');
    // Whoever learns of the result finds the record settled.
    expect(scope.snapshot().tasks[0]).toEqual({
      ...task,
      id: 'runtime.lifecycle:1',
      deadlineAt: '2026-01-01T00:05:00.000Z',
      startedAt: '2026-01-01T00:00:00.000Z',
      settledAt: '2026-01-01T00:00:00.000Z',
      settlement: 'completed',
    });
  });

  it('that fails before its first wait fails its result, and nobody has to look', async () => {
    const scope = new TaskScope({ owner: 'scope' });
    const handle = scope.start(task, () => {
      throw new Error('at once');
    });
    // Resolves for a failed task too. The scope itself observes the rejection, so it does not
    // count as unhandled although the test looks at `result` only later.
    await handle.settled;
    expect(scope.snapshot().tasks[0]).toMatchObject({ settlement: 'failed', error: new Error('at once') });
    await expect(handle.result).rejects.toThrow('at once');
  });

  // A time-out of 0 is raised to 1 ms. The deadline one second ahead wins over the 5 ms. Sixty
  // days are 5,184,000,000 ms, more than the 2,147,483,647 that `setTimeout` takes; given
  // directly, they would fire almost at once.
  it.each([
    ['its own time-out', { timeoutMs: 0 }, 1],
    ['its deadline before the time-out', { deadline: '2026-01-01T00:00:01Z', timeoutMs: 5 }, 1_000],
    ['a deadline beyond the longest timer', { timeoutMs: 60 * day }, 60 * day],
  ])('is aborted at %s, and is cancelled even if it still brings a value', async (_case, limits, afterMs) => {
    const scope = new TaskScope({ owner: 'scope' });
    const { signal, result } = scope.start({ ...task, ...limits }, async (signal) => {
      await untilAborted(signal).catch(() => {});
      return 'late value';
    });
    await vi.advanceTimersByTimeAsync(afterMs - 1);
    expect(signal.aborted).toBe(false);
    await vi.advanceTimersByTimeAsync(1);
    expect(signal.reason).toEqual(
      new Error(`Task scope:1 exceeded deadline ${new Date(Date.UTC(2026, 0) + afterMs).toISOString()}`),
    );
    // The abort changes the record, not the promise: whoever holds `result` still gets the value.
    await expect(result).resolves.toBe('late value');
    expect(scope.snapshot().tasks[0]?.settlement).toBe('cancelled');
  });

  it('needs a deadline ahead, and uses up no number when it is refused', async () => {
    const scope = new TaskScope({ owner: 'scope' });
    const message = 'Task deadline must be later than its start time';
    // A deadline equal to the start is refused, too.
    expect(() => scope.start({ ...task, deadline: Date.now() }, forever)).toThrow(message);
    await expect(scope.run({ ...task, timeoutMs: Number.POSITIVE_INFINITY }, forever)).rejects.toThrow(message);
    expect(() => scope.start({ ...task, owner: ' ' }, forever)).toThrow('Task owner must not be empty');
    // The number is drawn only after all checks, so the three refusals above have left it at 1.
    expect(scope.start(task, forever).id).toBe('scope:1');
  });

  it('is forgotten when many others have settled since, unless it runs', async () => {
    const scope = new TaskScope({ owner: 'scope' });
    scope.start(task, forever);
    // One more than the 256 settled tasks that are kept by default. These runs get the numbers 2
    // to 258; number 2 is dropped as the oldest settled, and the running number 1 stays, which
    // makes 257.
    for (let count = 0; count < 257; count += 1) await scope.run(task, () => count);
    const ids = scope.snapshot().tasks.map(({ id }) => id);
    expect(ids).toHaveLength(257);
    expect(ids.slice(0, 2)).toEqual(['scope:1', 'scope:3']);
  });
});

describe('cancelling a scope', () => {
  it('reaches every task with the first reason and refuses new ones', async () => {
    const scope = new TaskScope({ owner: 'scope' });
    const { result } = scope.start(task, untilAborted);
    scope.cancel(new Error('closing'));
    scope.cancel(new Error('closing again'));
    await expect(result).rejects.toThrow('closing');
    // `toThrow` is content with a part of the message and would accept `closing again`; comparing
    // the reason proves that the first one stood.
    expect(scope.signal.reason).toEqual(new Error('closing'));
    expect(() => scope.start(task, forever)).toThrow('TaskScope scope is no longer accepting new tasks');
    expect(() => scope.ownResource(task, () => {})).toThrow('TaskScope scope is no longer accepting new resources');
  });

  it('follows the parent, also one that was cancelled before, until it is detached', () => {
    const parent = new AbortController();
    const child = new TaskScope({ owner: 'child', parentSignal: parent.signal });
    const detached = new TaskScope({ owner: 'detached', parentSignal: parent.signal });
    detached.detachParent();
    parent.abort('enough');
    // No abort event comes any more for this one, so the constructor has to see that the parent is
    // already aborted.
    const late = new TaskScope({ owner: 'late', parentSignal: parent.signal });
    expect([child, late, detached].map(({ signal }) => signal.reason)).toEqual(['enough', 'enough', undefined]);
    expect(late.snapshot()).toMatchObject({ accepting: false, cancelled: true });
  });
});

describe('draining a scope', () => {
  it('disposes the newest resource first, all of them, before it waits for tasks', async () => {
    const scope = new TaskScope({ owner: 'scope' });
    const log: string[] = [];
    const own = (resourceKey: string, dispose: () => void | Promise<void>) =>
      scope.ownResource({ owner: 'test', resourceKey }, dispose);
    own('database', () => void log.push('database'));
    const releaseTimer = own('timer', () => void log.push('timer'));
    // Its turn comes after the cache and before the timer. Releasing the timer here must still
    // spare it, though the list to dispose has been made, and the error must not keep the database
    // from its turn.
    own('worker', async () => {
      releaseTimer();
      throw new Error('the worker is stuck');
    });
    own('cache', () => void log.push('cache'));
    scope.start(task, (signal) => untilAborted(signal).catch(() => void log.push('task')));
    // Ignores the abort, so it is the one task left when the time-out comes.
    scope.start(task, forever);

    // Not awaited here: the time-out fires only once the clock is advanced below.
    const draining = scope.drain({ cancel: true, timeoutMs: 1_000 });
    await vi.advanceTimersByTimeAsync(1_000);
    expect(await draining).toMatchObject({
      accepting: false,
      cancelled: true,
      timedOut: true,
      unsettledTaskIds: ['scope:2'],
      resourceFailures: [new Error('the worker is stuck')],
      resources: [],
    });
    expect(log).toEqual(expect.arrayContaining(['cache', 'database', 'task']));
    expect(log.indexOf('cache')).toBeLessThan(log.indexOf('database'));
    expect(log).not.toContain('timer');
  });

  it('returns as soon as the tasks are done', async () => {
    const scope = new TaskScope({ owner: 'scope' });
    // With nothing running there is no wait, so even a time-out of 0 is not exceeded.
    expect(await scope.join(0)).toMatchObject({ timedOut: false, unsettledTaskIds: [] });
    void scope.run(task, () => new Promise((resolve) => setTimeout(resolve, 50)));
    const draining = scope.drain({ timeoutMs: 1_000 });
    await vi.advanceTimersByTimeAsync(50);
    expect(await draining).toMatchObject({ timedOut: false, cancelled: false });
    // Both the task's deadline timer and the time-out of the drain, with 950 ms to go, must have
    // been stopped.
    expect(vi.getTimerCount()).toBe(0);
  });
});
