/** Gives the work a signal that fires when the time is over, or with the caller's own. */
export async function withinTimeLimit<T>(
  { ms, what, signal }: { ms: number /** Begins the message. */; what: string; signal?: AbortSignal },
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  // `AbortSignal.any` would be shorter, but Node.js 20 forgets such a signal when it collects garbage.
  const limit = new AbortController();
  const abort = () => limit.abort(signal?.reason);
  if (signal?.aborted) abort();
  signal?.addEventListener('abort', abort);
  const timer = setTimeout(() => {
    limit.abort(new DOMException(`${what} timed out after ${ms}ms`, 'TimeoutError'));
  }, ms).unref();
  try {
    return await work(limit.signal);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
  }
}
