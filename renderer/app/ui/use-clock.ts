import { useLayoutEffect, useState } from 'react';

const clocks = new Set<(now: number) => void>();
let timer: ReturnType<typeof setInterval> | undefined;

/** Epoch milliseconds, at once and then every second, while something runs. */
export function useClock(running: boolean): number | undefined {
  const [now, setNow] = useState(() => (running ? Date.now() : undefined));
  useLayoutEffect(() => {
    if (!running) return setNow(undefined);
    setNow(Date.now());
    return follow(setNow);
  }, [running]);
  return now;
}

/** All clocks tick at the same moment, so that the page is drawn once for them. */
function follow(clock: (now: number) => void): () => void {
  clocks.add(clock);
  timer ??= setInterval(() => {
    const now = Date.now();
    for (const tick of clocks) tick(now);
  }, 1_000);
  return () => {
    clocks.delete(clock);
    if (clocks.size > 0) return;
    clearInterval(timer);
    timer = undefined;
  };
}
