import { type ChangeEvent, useSyncExternalStore } from 'react';
import { composerDrafts, type Typing } from '../../agent/composer/composer-drafts.js';
import { keptTexts } from '../../app/bridge/kept-texts.js';
import { Listeners } from '../../app/replica/listeners.js';

const listeners = new Listeners();
export const hearCardEntries = listeners.subscribe;

interface Change<Values> {
  /** What was to be seen before it. */
  before?: Partial<Values>;
  typing?: Typing;
  isDeleting?: boolean;
}

/**
 * What the user enters at a card, on top of what its bar begins with. It outlives the window, and a card that comes back
 * from the trash still has it. `stepInBar` takes it back.
 */
export function useCardEntry<Values extends object>(cardKey: string, initial: Values) {
  const entry = cardEntry<Values>(cardKey);
  const entered = useSyncExternalStore(listeners.subscribe, entry.read);
  const values: Values = { ...initial, ...entered };
  const change = (changes: Partial<Values>, { before = values, typing, isDeleting }: Change<Values> = {}) => {
    const names = Object.keys(changes) as (keyof Values)[];
    const earlier = Object.fromEntries(names.map((name) => [name, before[name]])) as Partial<Values>;
    const step = (entered: Partial<Values>) => () => entry.put(entered);
    entry.put(changes);
    const of = isDeleting ? `less ${names}` : names.join();
    composerDrafts.choose(cardKey, { of, typing, chosen: changes, undo: step(earlier), redo: step(changes) });
  };
  return {
    values,
    change,
    /** What a field for words needs. */
    words: (name: { [Name in keyof Values]: Values[Name] extends string ? Name : never }[keyof Values]) => ({
      value: values[name] as string,
      onChange({ target: { value }, nativeEvent }: ChangeEvent<HTMLTextAreaElement>) {
        const typing = (nativeEvent as InputEvent).isComposing ? 'composing' : 'letters';
        // Words that were deleted right after they were written come back with undo.
        const isDeleting = typing === 'letters' && value.length < String(values[name]).length;
        change({ [name]: value } as unknown as Partial<Values>, { typing, isDeleting });
      },
      onCompositionEnd: () => composerDrafts.letGo(cardKey),
    }),
    /** One of the values, as its field asks for it. */
    field: <Name extends keyof Values>(name: Name) => ({
      value: values[name],
      onChange: (value: Values[Name]) => change({ [name]: value } as unknown as Partial<Values>),
    }),
    /** Drops what was entered, once it has been carried out. */
    forget() {
      entry.forget();
      composerDrafts.forget(cardKey);
    },
  };
}

/** What was entered at a card, as functions read it. */
export function cardEntry<Values extends object>(cardKey: string) {
  const key = keyOf(cardKey);
  const read = () => keptTexts.read<Partial<Values>>(key);
  const keep = (entered: Partial<Values>) => {
    keptTexts.keep(key, entered);
    listeners.tell();
  };
  const forget = () => {
    keptTexts.forget(key);
    listeners.tell();
  };
  return {
    read,
    keep,
    forget,
    /** Changes some of it. What is undefined is as if it had never been entered. */
    put(changes: Partial<Values>) {
      const entered = Object.entries({ ...read(), ...changes }).filter(([, value]) => value !== undefined);
      if (entered.length) keep(Object.fromEntries(entered) as Partial<Values>);
      else forget();
    },
    /** Gets what was entered elsewhere, and leaves nothing there. */
    take(otherKey: string) {
      const entered = keptTexts.read<Partial<Values>>(keyOf(otherKey));
      keptTexts.forget(keyOf(otherKey));
      if (entered) keep(entered);
    },
  };
}

const keyOf = (cardKey: string) => `bar:${cardKey}` as const;
