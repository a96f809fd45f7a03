/** Node fires at once when it is asked to wait longer than this, about 24.8 days. */
const longestDelayMs = 2 ** 31 - 1;

/** Calls back after any number of milliseconds and never keeps the process alive. Gives the way to stop it. */
export function startUnreferencedTimer(delayMs: number, onElapsed: () => void): () => void {
  let timer: NodeJS.Timeout;
  const wait = (remainingMs: number) => {
    const delay = Math.min(remainingMs, longestDelayMs);
    timer = setTimeout(() => (remainingMs > delay ? wait(remainingMs - delay) : onElapsed()), delay);
    timer.unref();
  };
  wait(delayMs);
  return () => clearTimeout(timer);
}
