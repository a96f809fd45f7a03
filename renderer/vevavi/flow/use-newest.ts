import { type RefObject, useRef } from 'react';

/** The value of the newest render, for functions that are kept longer than that. */
export function useNewest<Value>(value: Value): RefObject<Value> {
  const newest = useRef(value);
  newest.current = value;
  return newest;
}
