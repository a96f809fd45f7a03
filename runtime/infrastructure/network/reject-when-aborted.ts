/**
 * The result of work that cannot be stopped, or a failure as soon as the signal fires. What the work yields after that is
 * handed to `dropLate`, so that it can be released.
 */
export function rejectWhenAborted<T>(
  work: () => Promise<T>,
  signal: AbortSignal | undefined,
  failure: () => Error,
  dropLate?: (late: T) => void,
): Promise<T> {
  if (!signal) return work();
  return new Promise((resolve, reject) => {
    const fail = () => reject(failure());
    if (signal.aborted) return fail();
    signal.addEventListener('abort', fail, { once: true });
    work()
      .then((result) => (signal.aborted ? dropLate?.(result) : resolve(result)), reject)
      .finally(() => signal.removeEventListener('abort', fail));
  });
}
