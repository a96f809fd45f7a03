import { useSyncExternalStore } from 'react';
import { KeptEntries } from '../../app/bridge/kept-entries.js';

/** A card that comes back from the trash still has its own. */
const cardEntries = new KeptEntries('ambrel.card-entries.v1');

export interface CardEntry<Values> {
  values: Values;
  change(changes: Partial<Values>): void;
  /** Once it has been carried out. */
  forget(): void;
}

/** What the user enters at a card, on top of what its bar begins with. */
export function useCardEntry<Values extends object>(key: string, initial: Values): CardEntry<Values> {
  const entered = useSyncExternalStore(cardEntries.subscribe, () => cardEntries.read(key));
  return {
    values: { ...initial, ...entered },
    change: (changes) => cardEntries.change(key, changes),
    forget: () => cardEntries.forget(key),
  };
}
