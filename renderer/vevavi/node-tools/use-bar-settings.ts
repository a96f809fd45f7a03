import { useState } from 'react';

/** By card. They stay while the page lives: a press beside the card must not cost what was entered. */
const entered = new Map<string, object>();

/** What the user enters at a card, on top of what its bar begins with. */
export function useBarSettings<Settings extends object>(
  key: string,
  initial: Settings,
): [settings: Settings, change: (changes: Partial<Settings>) => void] {
  const [changed, setChanged] = useState(() => entered.get(key) as Partial<Settings> | undefined);
  const change = (changes: Partial<Settings>) => {
    const all = { ...(entered.get(key) as Partial<Settings> | undefined), ...changes };
    entered.set(key, all);
    setChanged(all);
  };
  return [{ ...initial, ...changed }, change];
}
