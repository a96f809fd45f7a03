let last: Promise<void> = Promise.resolve();

/** One batch of images at a time in the whole process, in the order of asking: each may need hundreds of megabytes. */
export async function withImageProcessingSlot<T>(work: () => Promise<T>, signal?: AbortSignal): Promise<T> {
  signal?.throwIfAborted();
  const earlier = last;
  const { promise, resolve: free } = withResolvers();
  last = earlier.then(() => promise);
  try {
    await untilAborted(earlier, signal);
    return await work();
  } finally {
    free();
  }
}

function withResolvers(): { promise: Promise<void>; resolve: () => void } {
  let resolve = () => {};
  const promise = new Promise<void>((settle) => {
    resolve = settle;
  });
  return { promise, resolve };
}

/** Whoever is cancelled leaves the queue at once. */
function untilAborted(turn: Promise<void>, signal?: AbortSignal): Promise<void> {
  if (!signal) return turn;
  return new Promise((resolve, reject) => {
    const leave = () => reject(signal.reason);
    signal.addEventListener('abort', leave, { once: true });
    void turn.then(() => {
      signal.removeEventListener('abort', leave);
      resolve();
    });
  });
}
