/**
 * Works on all of them, some at a time: thousands at once would hold up whatever else the process is asked. After a failure
 * nothing new is begun, and what was under way has ended when the caller hears of it.
 */
export async function forEachAtOnce<Value>(
  values: readonly Value[],
  work: (value: Value) => Promise<void>,
  atOnce = 32,
): Promise<void> {
  const waiting = [...values].reverse();
  const workers = Array.from({ length: Math.min(atOnce, values.length) }, async () => {
    try {
      while (waiting.length > 0) await work(waiting.pop()!);
    } catch (error) {
      waiting.length = 0;
      throw error;
    }
  });
  const ends = await Promise.allSettled(workers);
  for (const end of ends) if (end.status === 'rejected') throw end.reason;
}
