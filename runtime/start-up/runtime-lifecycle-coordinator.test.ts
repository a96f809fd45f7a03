import { expect, it, onTestFinished, vi } from 'vitest';
import { TaskScope } from '../kernel/task-scope.js';
import { RuntimeLifecycleCoordinator, type RuntimeLifecycleOptions } from './runtime-lifecycle-coordinator.js';

const clean = { reconciledRunIds: [], changedRunIds: [], failures: [] };
/**
 * A single failure is enough to send the start on to its next attempt.
 */
const unfinished = { ...clean, failures: [{ runId: 'run', error: 'busy' }] };

/** What happens, in order. */
function coordinate(options: Partial<RuntimeLifecycleOptions> = {}) {
  const events: string[] = [];
  const note = (event: string) => () => void events.push(event);
  const taskScope = new TaskScope({ owner: 'runtime.lifecycle' });
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const lifecycle = new RuntimeLifecycleCoordinator({
    taskScope,
    modelCatalog: { start: async () => true, trigger: async () => true, stop: note('stop catalog') },
    startSkillPackageAutoUpdate: () => note('stop skills'),
    startProjects: async () => {},
    startProviderRecovery: async () => ({ stop: note('stop provider recovery') }),
    recoverDurableTasks: async () => clean,
    onDurableTaskRecoveryChanged: note('changed'),
    updateCli: async () => {},
    repairFiles: async () => {},
    closeTargets: ['store', 'database', 'lock'].map((name) => ({ name, close: note(`close ${name}`) })),
    // Notes the delay instead of sleeping, so the retries at the start cost no real time.
    wait: async (delayMs) => void events.push(`wait ${delayMs}`),
    ...options,
  });
  // Runs after a failed expectation too, so no interval or task outlives its case. A lifecycle
  // that the case has already stopped and closed ignores this second `stop`.
  onTestFinished(() => {
    lifecycle.stop();
    log.mockRestore();
  });
  return { lifecycle, events, taskScope, log };
}

/**
 * Work stops in the order in which it was registered. Provider recovery comes last because it is
 * registered only once its promise has given a worker.
 */
const stopped = ['stop catalog', 'stop skills', 'stop provider recovery'];
const closed = ['close store', 'close database', 'close lock'];

it('is ready after the first clean recovery, and tells of the runs that it has changed', async () => {
  const reports = [unfinished, { ...clean, changedRunIds: ['run'] }];
  const recoverDurableTasks = vi.fn(async () => reports.shift()!);
  const { lifecycle, events } = coordinate({ recoverDurableTasks });
  await lifecycle.start();
  await lifecycle.start();
  // The delays are 0, 50 and 200. The first pass has no wait and reports a failure, the second
  // follows after 50 and is clean, so 200 is never reached. The second `start` gets the promise of
  // the first and adds no pass.
  expect(events).toEqual(['wait 50', 'changed']);
  expect(recoverDurableTasks.mock.calls).toEqual([[true], [true]]);
});

it('is ready although nothing works', async () => {
  const fail = async () => {
    throw new Error('offline');
  };
  const { lifecycle, events } = coordinate({
    recoverDurableTasks: fail,
    startProviderRecovery: fail,
    updateCli: fail,
    modelCatalog: { start: fail, trigger: fail, stop: () => {} },
  });
  await lifecycle.start();
  // All three passes fail, and the delay of 0 is skipped, which leaves two waits. `start` still
  // resolves, since a failed pass at the start is swallowed there.
  expect(events).toEqual(['wait 50', 'wait 200']);
});

it('recovers tasks from time to time, one pass after the other', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Replaced when a periodic pass begins, so the case decides when that pass ends.
  let finish = (_: typeof clean) => {};
  const recoverDurableTasks = vi.fn(async (isStart: boolean) =>
    isStart ? clean : new Promise<typeof clean>((resolve) => (finish = resolve)),
  );
  const { lifecycle } = coordinate({ recoverDurableTasks });
  await lifecycle.start();
  await vi.advanceTimersByTimeAsync(45_000);
  // Ticks fall at 15, 30 and 45 seconds. The first pass is still open at the other two, which
  // therefore return without calling recovery.
  expect(recoverDurableTasks.mock.calls).toEqual([[true], [false]]);
  finish(clean);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(recoverDurableTasks).toHaveBeenCalledTimes(3);
  lifecycle.stop();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(recoverDurableTasks).toHaveBeenCalledTimes(3);
});

it('settles interrupted work as soon as it ends', async () => {
  let end = () => {};
  const nextEnd = new Promise<void>((resolve) => {
    end = resolve;
  });
  // Only the report of the first pass carries `nextEnd`; the later pass gives none, so the chain
  // ends there.
  const recoverDurableTasks = vi.fn(async (isStart: boolean) => (isStart ? { ...clean, nextEnd } : clean));
  const { lifecycle } = coordinate({ recoverDurableTasks });
  await lifecycle.start();
  expect(recoverDurableTasks).toHaveBeenCalledOnce();
  end();
  // No fake timers here: the periodic pass is 15 seconds away, far longer than `waitFor` waits by
  // default, so the second call can only come from `nextEnd`.
  await vi.waitFor(() => expect(recoverDurableTasks.mock.calls).toEqual([[true], [false]]));
});

it('logs each failure of recovery once, however often it comes back', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let passes = 0;
  const recoverDurableTasks = async () => {
    passes += 1;
    if (passes % 3 === 0) throw new Error('The database is locked');
    // A task that was tried in the background fails in every other pass.
    return passes % 3 === 1 ? unfinished : clean;
  };
  const { lifecycle, log } = coordinate({ recoverDurableTasks });
  await lifecycle.start();
  // Passes 1 and 2 belong to the start, and ten ticks add 3 to 12. Each kind of failure comes back
  // several times, with clean passes between, yet is logged once because the text of subject and
  // error is remembered.
  await vi.advanceTimersByTimeAsync(10 * 15_000);
  expect(passes).toBeGreaterThan(9);
  expect(log.mock.calls).toEqual([
    [expect.stringContaining('Durable task run cannot be recovered yet'), 'busy'],
    [expect.stringContaining('Durable tasks cannot be recovered yet'), new Error('The database is locked')],
  ]);
});

it('stops the work before it closes what the work uses, each once', async () => {
  // This update ends only when its signal is aborted, so a drain without a timeout shows that
  // stopping cancels the work.
  const { lifecycle, events } = coordinate({ updateCli: (signal) => aborted(signal) });
  await lifecycle.start();
  expect(await lifecycle.stopAndDrain()).toMatchObject({ timedOut: false, unsettledTaskIds: [] });
  lifecycle.stop();
  await lifecycle.stopAndDrain();
  expect(events).toEqual([...stopped, ...closed]);
});

it('leaves open what unfinished work uses, until the process ends', async () => {
  const { lifecycle, events, taskScope } = coordinate();
  await lifecycle.start();
  // Ignores its signal and never settles, so the scope still counts it after cancellation.
  taskScope.start(
    { owner: 'agent.run', resourceKey: 'agent-run:run', recovery: 'durable' },
    () => new Promise(() => {}),
  );
  const report = await lifecycle.stopAndDrain(20);
  expect(report).toMatchObject({ timedOut: true, unsettledTaskIds: [expect.any(String)] });
  expect(events).toEqual(stopped);
  // The work was stopped by `stopAndDrain` and is not stopped again; only the closing, which was
  // held back, is made up for now.
  lifecycle.stop();
  expect(events).toEqual([...stopped, ...closed]);
});

it('waits no longer than it may for a resource that does not let go, or for the model catalog', async () => {
  // A refresh that never ends does not hold up the drain, because the coordinator races it against
  // the abort of its task.
  const modelCatalog = { start: () => new Promise<boolean>(() => {}), trigger: async () => true, stop: () => {} };
  const patient = coordinate({ modelCatalog });
  await patient.lifecycle.start();
  expect(await patient.lifecycle.stopAndDrain(5_000)).toMatchObject({ timedOut: false });

  const { lifecycle, taskScope } = coordinate();
  await lifecycle.start();
  // The scope sets no limit to the wait for a resource, so it is the coordinator's own timeout of
  // 20 ms that ends this drain.
  taskScope.ownResource({ owner: 'agent.run', resourceKey: 'session' }, () => new Promise(() => {}));
  expect(await lifecycle.stopAndDrain(20)).toMatchObject({ timedOut: true });
});

it('releases the lock although something before it fails, and stops a worker that comes too late', async () => {
  // Keeps the worker back until after `stop`, when the list of things to stop has already been
  // worked through.
  let deliver = (_: { stop(): void }) => {};
  const worker = new Promise<{ stop(): void }>((resolve) => (deliver = resolve));
  const release = vi.fn();
  const { lifecycle, events } = coordinate({
    startProviderRecovery: () => worker,
    closeTargets: [
      {
        name: 'store',
        close: () => {
          throw new Error('The disk is full');
        },
      },
      { name: 'lock', close: release },
    ],
  });
  await lifecycle.start();
  lifecycle.stop();
  expect(release).toHaveBeenCalledOnce();
  // The worker is no longer registered at this point; the coordinator sees that it has stopped and
  // stops the worker directly.
  deliver({ stop: () => void events.push('stopped the late one') });
  await vi.waitFor(() => expect(events).toContain('stopped the late one'));
});

it('does nothing before it was started', async () => {
  const { lifecycle, events } = coordinate();
  // Without a `start` there is no recovery to await, so `ready` resolves at once, and `stop`
  // leaves even the close targets alone.
  await lifecycle.ready();
  lifecycle.stop();
  expect(events).toEqual([]);
});

/**
 * Hears only an abort that is still to come: a signal aborted beforehand fires no event, and the
 * promise would stay open.
 */
const aborted = (signal: AbortSignal): Promise<void> =>
  new Promise((resolve) => signal.addEventListener('abort', () => resolve()));
