import { type RefObject, useCallback, useEffect, useRef } from 'react';

export const focusableSelector = [
  'button:not(:disabled)',
  '[href]',
  'input:not(:disabled)',
  'select:not(:disabled)',
  'textarea:not(:disabled)',
  '[tabindex]:not([tabindex="-1"])',
].join(', ');

/** What the Tab key finds within the element, in its order. */
export function reachableIn(element: Element): HTMLElement[] {
  return [...element.querySelectorAll<HTMLElement>(focusableSelector)].filter(
    (each) => each.checkVisibility() && !each.closest('[inert], [aria-hidden="true"]'),
  );
}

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

/** A callback that focuses the element on the next frame, when what it shows is drawn. */
export function useFocusScheduler(element: RefObject<HTMLElement | null>): () => void {
  const pending = useRef(new Set<() => void>());
  useEffect(() => {
    const { current } = pending;
    return () => {
      for (const cancel of current) cancel();
      current.clear();
    };
  }, []);
  return useCallback(() => {
    const cancel = afterFrames(1, () => {
      pending.current.delete(cancel);
      element.current?.focus();
    });
    pending.current.add(cancel);
  }, [element]);
}
