import { useReducer } from 'react';
import { keptTexts } from '../../app/bridge/kept-texts.js';

/**
 * What the user enters at a card, on top of what its bar begins with. It outlives the window, and a card that comes back
 * from the trash still has it.
 */
export function useCardEntry<Values extends object>(cardKey: string, initial: Values) {
  const [, redraw] = useReducer((changes: number) => changes + 1, 0);
  const { read, forget } = cardEntry<Values>(cardKey);
  return {
    values: { ...initial, ...read() } as Values,
    change(changes: Partial<Values>) {
      keptTexts.keep(keyOf(cardKey), { ...read(), ...changes });
      redraw();
    },
    /** Drops what was entered, once it has been carried out. */
    forget,
  };
}

/** What was entered at a card, as functions read it. */
export const cardEntry = <Values extends object>(cardKey: string) => ({
  read: () => keptTexts.read<Partial<Values>>(keyOf(cardKey)),
  forget: () => keptTexts.forget(keyOf(cardKey)),
  /** Gets what was entered elsewhere, and leaves nothing there. */
  take(otherKey: string) {
    const entered = keptTexts.read<Partial<Values>>(keyOf(otherKey));
    if (entered) keptTexts.keep(keyOf(cardKey), entered);
    keptTexts.forget(keyOf(otherKey));
  },
});

const keyOf = (cardKey: string) => `bar:${cardKey}` as const;
