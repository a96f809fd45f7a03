/** Works on all of them, some at a time: thousands at once would hold up whatever else the runtime is asked. */
export async function forEachAtOnce<Value>(
  values: readonly Value[],
  work: (value: Value) => Promise<void>,
  atOnce = 32,
): Promise<void> {
  const waiting = values.values();
  const workers = Array.from({ length: Math.min(atOnce, values.length) }, async () => {
    for (const value of waiting) await work(value);
  });
  await Promise.all(workers);
}
