import { type FocusEvent, useEffect, useEffectEvent } from 'react';

/** Calls back when the user goes on to something else: with the focus, or because the form itself goes away. */
export function useLeaving(onLeave: () => void): { onBlur(event: FocusEvent<HTMLElement>): void } {
  const leave = useEffectEvent(onLeave);
  // What is taken away with the focus in it tells nobody that it has lost it.
  useEffect(() => () => leave(), []);
  return {
    onBlur({ currentTarget, relatedTarget }) {
      if (!currentTarget.contains(relatedTarget)) onLeave();
    },
  };
}
