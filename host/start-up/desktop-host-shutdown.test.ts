/*
 * Tests the order in which a quit comes about: copies first, then the runtime, then the sign-in,
 * and only then the quit that was held back. Promises that the tests resolve by hand take the
 * place of slow work, so a wait can be looked at before and after its end.
 */
import { expect, test, vi } from 'vitest';
import { CopiesUnderWay } from '../import-export/copies-under-way.js';
import { DesktopHostShutdown } from './desktop-host-shutdown.js';

/**
 * Without `stopAndWait` there is no runtime at all; the other defaults leave nothing to wait for.
 */
function open(stopAndWait?: () => Promise<void>, settled = async () => {}, copies = new CopiesUnderWay()) {
  const calls = { log: { info: vi.fn(), error: vi.fn() }, disposeAll: vi.fn(), quit: vi.fn() };
  const getRuntime = () => (stopAndWait ? { stopAndWait } : undefined);
  return {
    shutdown: new DesktopHostShutdown({ ...calls, copies, getRuntime, getAuthBroker: () => ({ settled }) }),
    ...calls,
  };
}

test('a quit waits for the runtime, once for all who want it to end', async () => {
  let end = () => {};
  const ended = new Promise<void>((resolve) => {
    end = resolve;
  });
  const stopAndWait = vi.fn(() => ended);
  const { shutdown, quit, disposeAll } = open(stopAndWait);
  const drained = shutdown.drainRuntime('update-install');
  // Both requests join the drain that the update began. Each asks for the quit when it ends, so
  // the number of `quit` calls is not checked below, while the runtime and the resources must end
  // once.
  expect([shutdown.allowsQuit(), shutdown.allowsQuit()]).toEqual([false, false]);
  expect(quit).not.toHaveBeenCalled();
  end();
  await drained;
  await vi.waitFor(() => expect(quit).toHaveBeenCalled());
  expect(shutdown.allowsQuit()).toBe(true);
  expect(stopAndWait).toHaveBeenCalledOnce();
  expect(disposeAll).toHaveBeenCalledOnce();
});

test('a runtime that had to be killed holds nobody up', async () => {
  const { shutdown, log } = open(() => Promise.reject(new Error('too slow')));
  await shutdown.drainRuntime('upgrade-retry');
  expect(shutdown.drained).toBe(true);
  const details = { reason: 'upgrade-retry', message: 'too slow' };
  expect(log.error.mock.calls).toEqual([['utility.graceful-shutdown-failed', details]]);
});

test('a quit waits for new tokens of the sign-in', async () => {
  let save = () => {};
  const saved = new Promise<void>((resolve) => {
    save = resolve;
  });
  const settled = vi.fn(() => saved);
  // The runtime ends at once here, which leaves the tokens as the only thing to wait for.
  const { shutdown, quit } = open(async () => {}, settled);
  expect(shutdown.allowsQuit()).toBe(false);
  await vi.waitFor(() => expect(settled).toHaveBeenCalled());
  expect(quit).not.toHaveBeenCalled();
  save();
  await vi.waitFor(() => expect(quit).toHaveBeenCalled());
});

test('a quit waits for files that are being copied, unless the user asks again', async () => {
  const copies = new CopiesUnderWay();
  let arrive = () => {};
  const copied = copies.finish(() => new Promise<void>((resolve) => (arrive = resolve)));
  const first = open(undefined, undefined, copies);
  const impatient = open(undefined, undefined, copies);
  expect([first.shutdown.allowsQuit(), first.quit.mock.calls.length]).toEqual([false, 0]);
  expect(first.disposeAll).not.toHaveBeenCalled();
  // The second request goes past the copies, and with no runtime to drain it is allowed at once.
  expect([impatient.shutdown.allowsQuit(), impatient.shutdown.allowsQuit()]).toEqual([false, true]);
  arrive();
  await copied;
  await vi.waitFor(() => expect(first.quit).toHaveBeenCalledOnce());
  expect(first.shutdown.allowsQuit()).toBe(true);
  // It was already quitting when the files arrived, so no further quit is asked for.
  expect(impatient.quit).not.toHaveBeenCalled();
});

test('without a runtime the application quits at once', () => {
  expect(open().shutdown.allowsQuit()).toBe(true);
});
