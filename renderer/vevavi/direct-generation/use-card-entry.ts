import { useReducer } from 'react';
import { keptTexts } from '../../app/bridge/kept-texts.js';

/**
 * What the user enters at a card, on top of what its bar begins with. It outlives the window, and a card that comes back
 * from the trash still has it.
 */
export function useCardEntry<Values extends object>(cardKey: string, initial: Values) {
  const [, redraw] = useReducer((changes: number) => changes + 1, 0);
  const { read, forget } = cardEntry<Values>(cardKey);
  const values: Values = { ...initial, ...read() };
  const change = (changes: Partial<Values>) => {
    keptTexts.keep(keyOf(cardKey), { ...read(), ...changes });
    redraw();
  };
  return {
    values,
    change,
    /** One of the values, as its field asks for it. */
    field: <Name extends keyof Values>(name: Name) => ({
      value: values[name],
      onChange: (value: Values[Name]) => change({ [name]: value } as unknown as Partial<Values>),
    }),
    /** Drops what was entered, once it has been carried out. */
    forget,
  };
}

/** What was entered at a card, as functions read it. */
export const cardEntry = <Values extends object>(cardKey: string) => ({
  read: () => keptTexts.read<Partial<Values>>(keyOf(cardKey)),
  keep: (entered: Partial<Values>) => keptTexts.keep(keyOf(cardKey), entered),
  forget: () => keptTexts.forget(keyOf(cardKey)),
  /** Gets what was entered elsewhere, and leaves nothing there. */
  take(otherKey: string) {
    const entered = keptTexts.read<Partial<Values>>(keyOf(otherKey));
    if (entered) keptTexts.keep(keyOf(cardKey), entered);
    keptTexts.forget(keyOf(otherKey));
  },
});

const keyOf = (cardKey: string) => `bar:${cardKey}` as const;
