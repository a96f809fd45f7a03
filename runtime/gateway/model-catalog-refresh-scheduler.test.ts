/*
 * Drives the scheduler with fake timers and with refreshes that stay pending until the test ends
 * them. `openScheduler` stores one ending function for each refresh begun, so the length of `ends`
 * counts refreshes, while `retries` holds the waits announced after failures.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ModelCatalogRefreshScheduler } from './model-catalog-refresh-scheduler.js';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Refreshes end when the test says so. */
function openScheduler() {
  const ends: ((error?: Error) => void)[] = [];
  const retries: number[] = [];
  const scheduler = new ModelCatalogRefreshScheduler({
    refresh: () => new Promise<void>((resolve, reject) => ends.push((error) => (error ? reject(error) : resolve()))),
    onFailure: (_, delayMs) => retries.push(delayMs),
  });
  /** Ends the latest refresh. */
  const end = async (error?: Error) => {
    ends.at(-1)?.(error);
    // No time passes, but the scheduler's promise callbacks get to run, so its next timer is set
    // before the test goes on.
    await vi.advanceTimersByTimeAsync(0);
  };
  return { scheduler, ends, retries, end };
}

it('runs one refresh at a time, for all who ask', async () => {
  const { scheduler, ends, end } = openScheduler();
  expect(await scheduler.trigger()).toBe(false);
  const asked = [scheduler.start(), scheduler.start(), scheduler.trigger()];
  expect(ends).toHaveLength(1);
  await end();
  expect(await Promise.all(asked)).toEqual([true, true, true]);
  expect(await scheduler.start()).toBe(false);
  // A refresh in between puts the next one off.
  await vi.advanceTimersByTimeAsync(299_000);
  scheduler.trigger();
  await end();
  await vi.advanceTimersByTimeAsync(299_000);
  expect(ends).toHaveLength(2);
  // The second refresh ended 299 seconds ago; this last second completes the 300 counted from
  // there, not from the first.
  await vi.advanceTimersByTimeAsync(1_000);
  expect(ends).toHaveLength(3);
});

it('comes back ever later after failures, and at the usual pace after a success', async () => {
  const { scheduler, ends, retries, end } = openScheduler();
  const first = scheduler.start();
  for (let failure = 0; failure < 6; failure += 1) {
    await end(new Error('offline'));
    await vi.advanceTimersByTimeAsync(retries.at(-1) ?? 0);
    // After failure 0 and its wait of 1_000 ms the second refresh has begun, hence `failure + 2`.
    expect(ends).toHaveLength(failure + 2);
  }
  expect(await first).toBe(false);
  expect(retries).toEqual([1_000, 2_000, 5_000, 10_000, 30_000, 30_000]);
  await end();
  await vi.advanceTimersByTimeAsync(300_000);
  await end(new Error('offline'));
  // The success in between reset the count; otherwise this wait would be 30_000 again.
  expect(retries.at(-1)).toBe(1_000);
});

it('starts nothing more once it is stopped', async () => {
  const { scheduler, ends, end } = openScheduler();
  const last = scheduler.start();
  scheduler.stop();
  await end();
  expect(await last).toBe(true);
  await vi.advanceTimersByTimeAsync(600_000);
  expect(ends).toHaveLength(1);
});
