/** Runs after that many animation frames. Answers how to cancel it. */
export function afterFrames(count: number, run: () => void): () => void {
  let frame = 0;
  const wait = (left: number) => {
    if (left === 0) run();
    else frame = requestAnimationFrame(() => wait(left - 1));
  };
  wait(count);
  return () => cancelAnimationFrame(frame);
}
