import { startUnreferencedTimer } from '../../kernel/unreferenced-timer.js';

export type SettledOrAborted<T> = { status: 'settled'; value: T } | { status: 'aborted' };

/**
 * Waits until the result is there or the signal fires. The result is observed in any case: one that nobody waits for any
 * more may still fail, and whoever cleans up after it can go on with it.
 */
export function settleOrAbort<T>(pending: Promise<T>, signal?: AbortSignal): Promise<SettledOrAborted<T>> {
  return new Promise((resolve, reject) => {
    const abort = () => resolve({ status: 'aborted' });
    const release = () => signal?.removeEventListener('abort', abort);
    if (signal?.aborted) abort();
    else signal?.addEventListener('abort', abort, { once: true });
    pending.then(
      (value) => {
        release();
        resolve({ status: 'settled', value });
      },
      (error) => {
        release();
        reject(error);
      },
    );
  });
}

/** Whether the result settles in time, either way. */
export async function settlesWithin(pending: Promise<unknown>, timeoutMs: number): Promise<boolean> {
  let stopTimer = () => {};
  const timedOut = new Promise<boolean>((resolve) => {
    stopTimer = startUnreferencedTimer(Math.max(1, Math.floor(timeoutMs)), () => resolve(false));
  });
  const settled = pending.then(
    () => true,
    () => true,
  );
  return Promise.race([settled, timedOut]).finally(stopTimer);
}
