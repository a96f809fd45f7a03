import { useState, useSyncExternalStore } from 'react';

/** State that lives outside React. A change replaces what it changes; all else stays the same object. */
export interface Store<State> {
  getState(): State;
  subscribe(listener: () => void): () => void;
}

/**
 * What a view needs of a store: it is drawn again when that changes, and not before. Lists and records may be made anew
 * in `select`; what counts is what they hold.
 */
export function useSlice<State, Slice>(store: Store<State>, select: (state: State) => Slice): Slice {
  const [keep] = useState(() => keepEqual<Slice>());
  return useSyncExternalStore(store.subscribe, () => keep(select(store.getState())));
}

/** Answers the value before for an equal one. That is as good at any time, so it may be asked while React draws. */
function keepEqual<Value>(): (value: Value) => Value {
  let kept: { value: Value } | undefined;
  return (value) => {
    if (!kept || !isEqualSlice(kept.value, value)) kept = { value };
    return kept.value;
  };
}

export function isEqualSlice(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true;
  if (Array.isArray(one) && Array.isArray(other)) {
    return one.length === other.length && one.every((entry, index) => Object.is(entry, other[index]));
  }
  if (!isPlainRecord(one) || !isPlainRecord(other)) return false;
  const names = Object.keys(one);
  return names.length === Object.keys(other).length && names.every((name) => Object.is(one[name], other[name]));
}

/** Sets and maps have no members of their own to compare. */
function isPlainRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype;
}
