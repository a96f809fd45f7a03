import { useCallback, useLayoutEffect, useRef } from 'react';

/** The same function for the life of the component. It does what the newest one does, and is none when there is none. */
export function useStableCallback(callback: (() => void) | undefined): (() => void) | undefined {
  const newest = useRef(callback);
  useLayoutEffect(() => {
    newest.current = callback;
  });
  const stable = useCallback(() => newest.current?.(), []);
  return callback && stable;
}
