let last: Promise<unknown> = Promise.resolve();

/**
 * One batch of images at a time in the whole process, in the order of asking: each may need hundreds of megabytes. Whoever is
 * cancelled goes on at once, although an image that is in hand cannot be stopped and keeps its place until it is done.
 */
export async function withImageProcessingSlot<T>(work: () => Promise<T>, signal?: AbortSignal): Promise<T> {
  signal?.throwIfAborted();
  const turn = last.then(() => {
    signal?.throwIfAborted();
    return work();
  });
  last = turn.catch(() => {});
  return untilAborted(turn, signal);
}

function untilAborted<T>(work: Promise<T>, signal?: AbortSignal): Promise<T> {
  if (!signal) return work;
  return new Promise((resolve, reject) => {
    const leave = () => reject(signal.reason);
    signal.addEventListener('abort', leave, { once: true });
    void work.then(resolve, reject).finally(() => signal.removeEventListener('abort', leave));
  });
}
