/*
 * Checks the life of a run under the coordinator: one live run for each id, a deadline, stopping
 * with a bounded wait, and the shutdown of the scope that owns the work. The work is made of
 * promises that are settled by hand, reject on their signal or stay open, so each test decides how
 * a run reacts. Time is faked, which lets the limits of six hours and 2.5 seconds be tested to the
 * millisecond.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { TaskScope } from '../../../kernel/task-scope.js';
import { AgentRunCoordinator } from './agent-run-coordinator.js';

/**
 * By default abort reports that there was no session to end. Tests that need another answer, or a
 * failure, pass their own mock.
 */
function setUp(abort = vi.fn<(runId: string, reason: string) => boolean | Promise<boolean>>(() => false)) {
  const scope = new TaskScope({ owner: 'runtime' });
  return { scope, abort, coordinator: new AgentRunCoordinator({ scope, abort }) };
}

/** Ends with the reason of its signal. */
const untilAborted = (signal: AbortSignal) =>
  new Promise<never>((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
/**
 * Never settles and takes no notice of its signal, so only the coordinator's own limit can end the
 * wait for it.
 */
const forever = () => new Promise<never>(() => {});

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

describe('a run', () => {
  it('is live until it ends, however it does, and only once at a time', async () => {
    const { coordinator } = setUp();
    let answer = (_text: string) => {};
    // The id is given with spaces and looked up without them below, so it has to be trimmed before
    // it is registered.
    const first = coordinator.run(' run ', () => new Promise<string>((resolve) => (answer = resolve)));
    await expect(coordinator.run('run', forever)).rejects.toThrow('Agent Run is already active');
    expect(coordinator.activeRunIds()).toEqual(new Set(['run']));
    answer('A cat');
    expect(await first).toBe('A cat');
    expect(coordinator.isActive('run')).toBe(false);
    await expect(coordinator.run('run', () => Promise.reject(new Error('broken')))).rejects.toThrow('broken');
    expect(coordinator.isActive('run')).toBe(false);
    await expect(coordinator.run('  ', forever)).rejects.toThrow('Agent Run identity cannot be empty');
  });

  it('is told to stop after six hours', async () => {
    const { coordinator } = setUp();
    const run = coordinator.run('run', untilAborted);
    // The run rejects while the clock is moved, before the expectation below is attached. This
    // handler keeps that from being reported as an unhandled rejection.
    run.catch(() => {});
    // One millisecond before the limit the run must still be live; the next one ends it.
    await vi.advanceTimersByTimeAsync(6 * 60 * 60 * 1000 - 1);
    expect(coordinator.isActive('run')).toBe(true);
    await vi.advanceTimersByTimeAsync(1);
    await expect(run).rejects.toThrow('exceeded deadline');
  });
});

describe('stopping a run', () => {
  it('waits for its work and its session, and gives both the reason', async () => {
    const { coordinator, abort } = setUp();
    const run = coordinator.run('run', untilAborted);
    run.catch(() => {});
    // The result is true though abort found no session, because there was live work to stop.
    expect(await coordinator.cancelAndJoin('run')).toBe(true);
    await expect(run).rejects.toThrow('The user stopped the task');
    expect(abort.mock.calls).toEqual([['run', 'The user stopped the task']]);
    expect(coordinator.isActive('run')).toBe(false);
  });

  it('gives up on work that ignores its signal', async () => {
    const { coordinator } = setUp();
    void coordinator.run('run', forever);
    const stopped = vi.fn();
    void coordinator.cancelAndJoin('run').then(stopped);
    // The wait for deaf work ends after 2500 ms: at 2499 the caller is still waiting, one
    // millisecond later it gets its answer.
    await vi.advanceTimersByTimeAsync(2_499);
    expect(stopped).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1);
    expect(stopped).toHaveBeenCalledWith(true);
  });

  it.each([true, false])('asks for a session even when no work is live: %s', async (hadSession) => {
    const { coordinator } = setUp(vi.fn(async () => hadSession));
    // With no live work the result is that of abort alone, and cancelSignal has nothing to cancel.
    expect(await coordinator.cancelAndJoin('run')).toBe(hadSession);
    expect(coordinator.cancelSignal('run')).toBe(false);
  });
});

it('ends every session when the runtime stops, though one cannot be ended', async () => {
  // The first session throws at once, to show that its failure does not keep the second from being
  // ended.
  const abort = vi.fn((runId: string) => {
    if (runId === 'first') throw new Error('stuck');
    return true;
  });
  const { scope, coordinator } = setUp(abort);
  for (const runId of ['first', 'second']) coordinator.run(runId, untilAborted).catch(() => {});
  const report = await scope.drain({ cancel: true, timeoutMs: 1_000 });
  // The failed abort shows up neither as a timeout nor as a resource failure in the report of the
  // scope.
  expect(report).toMatchObject({ timedOut: false, resourceFailures: [] });
  expect(abort.mock.calls).toEqual([
    ['first', 'Runtime lifecycle stopped'],
    ['second', 'Runtime lifecycle stopped'],
  ]);
});
