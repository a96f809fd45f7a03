import { type RefObject, useInsertionEffect, useRef } from 'react';

/** The value as last drawn, for functions that are kept longer than that. Whatever is drawn with it would not follow it. */
export function useNewest<Value>(value: Value): Readonly<RefObject<Value>> {
  const newest = useRef(value);
  // Earlier than any layout effect: those of children may already call such a function.
  useInsertionEffect(() => {
    newest.current = value;
  });
  return newest;
}
