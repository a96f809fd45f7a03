interface TimeLimit {
  ms: number;
  /** Begins the message of a time-out. */
  what: string;
  /** The caller's own. */
  signal?: AbortSignal;
}

/** Gives the work a signal that fires when the time is over, or with the caller's own. */
export async function withinTimeLimit<T>(
  { ms, what, signal }: TimeLimit,
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  // `AbortSignal.any` would be shorter, but Node.js 20 forgets a time limit in it when it collects garbage.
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
