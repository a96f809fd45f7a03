import { useLayoutEffect, useState } from 'react';

/** Epoch milliseconds, at once and then every second, while something runs. */
export function useClock(running: boolean): number | undefined {
  const [now, setNow] = useState(() => (running ? Date.now() : undefined));
  useLayoutEffect(() => {
    if (!running) return setNow(undefined);
    const tick = () => setNow(Date.now());
    tick();
    const timer = setInterval(tick, 1_000);
    return () => clearInterval(timer);
  }, [running]);
  return now;
}
