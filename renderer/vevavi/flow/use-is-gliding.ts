import { useEffect, useState } from 'react';

/** A glide is over by then: this is longer than `--glide` in the style sheet. */
const glideMs = 260;

/** Whether cards are on their way to places that they were given elsewhere. */
export function useIsGliding(relocations: number): boolean {
  const [arrived, setArrived] = useState(relocations);
  useEffect(() => {
    const timer = setTimeout(() => setArrived(relocations), glideMs);
    return () => clearTimeout(timer);
  }, [relocations]);
  return arrived !== relocations;
}
