import { useEffect, useRef, useState } from 'react';
import { afterFrames } from './after-frames.js';
import { usePrefersReducedMotion } from './use-prefers-reduced-motion.js';

export type PresencePhase = 'closed' | 'opening' | 'open' | 'closing';

const classNames = { closed: '', opening: 'is-opening', open: 'is-open', closing: 'is-closing' } as const;

export function presenceClassName(phase: PresencePhase): (typeof classNames)[PresencePhase] {
  return classNames[phase];
}

function phaseAfter(phase: PresencePhase, shown: boolean, reducedMotion: boolean): PresencePhase {
  if (reducedMotion) return shown ? 'open' : 'closed';
  if (shown) return phase === 'closed' || phase === 'closing' ? 'opening' : phase;
  return phase === 'closed' ? 'closed' : 'closing';
}

/**
 * Keeps a value drawn while it leaves. A value that is there from the start is open at once, and one that replaces
 * another does not enter again.
 */
export function usePresenceTransition<Value>(
  value: Value | null | undefined,
  exitDurationMs = 180,
): { value?: Value; phase: PresencePhase } {
  const shown = value !== null && value !== undefined;
  const reducedMotion = usePrefersReducedMotion();
  const [phase, setPhase] = useState<PresencePhase>(shown ? 'open' : 'closed');
  const nextPhase = phaseAfter(phase, shown, reducedMotion);
  if (nextPhase !== phase) setPhase(nextPhase);

  const last = useRef<Value>(undefined);
  useEffect(() => {
    if (shown) last.current = value;
    else if (phase === 'closed') last.current = undefined;
  });

  useEffect(() => {
    // The first frame draws the opening phase, so that there is something to animate from.
    if (phase === 'opening') return afterFrames(2, () => setPhase('open'));
    if (phase !== 'closing') return;
    const timer = setTimeout(() => setPhase('closed'), exitDurationMs);
    return () => clearTimeout(timer);
  }, [phase, exitDurationMs]);

  if (shown) return { value, phase: nextPhase };
  return nextPhase === 'closed' ? { phase: nextPhase } : { value: last.current, phase: nextPhase };
}
