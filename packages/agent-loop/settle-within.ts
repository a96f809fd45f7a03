/**
 * Settles with the step, or fails as soon as the signal fires or the time is up, whether or not the step itself listens.
 * A step that is left behind may still fail later; that failure is nobody's and stays unheard.
 */
export function settleWithin<T>(
  step: Promise<T>,
  limits: { signal?: AbortSignal; timeoutMs?: number; timeoutMessage?: string },
): Promise<T> {
  const { signal, timeoutMs, timeoutMessage = `Timed out after ${timeoutMs}ms` } = limits;
  return new Promise<T>((resolve, reject) => {
    const timer = timeoutMs === undefined ? undefined : setTimeout(() => fail(new Error(timeoutMessage)), timeoutMs);
    const abort = () => fail(signal?.reason);
    const release = () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', abort);
    };
    const fail = (reason: unknown) => {
      release();
      reject(reason);
    };
    step.then((value) => {
      release();
      resolve(value);
    }, fail);
    if (signal?.aborted) abort();
    else signal?.addEventListener('abort', abort, { once: true });
  });
}

/** Waits; an abort ends the wait with the signal's reason. */
export function pause(delayMs: number, signal: AbortSignal): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const wait = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, delayMs);
  });
  return settleWithin(wait, { signal }).finally(() => clearTimeout(timer));
}
