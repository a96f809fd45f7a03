import { type RefObject, useCallback, useEffect, useRef } from 'react';
import { afterFrames } from './after-frames.js';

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
