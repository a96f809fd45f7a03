import { useEffect, useRef } from 'react';
import { claimFocus, isFocusUnclaimed } from './claim-focus.js';

/** Gives the focus back to what had it before something opened, unless the user has gone elsewhere since. */
export function useReturnedFocus(isOpen: boolean): void {
  const opener = useRef<Element>(null);
  const wasOpen = useRef(false);
  // Read while drawing: later the content has taken the focus already.
  if (isOpen && !wasOpen.current) opener.current = isFocusUnclaimed() ? null : document.activeElement;
  wasOpen.current = isOpen;
  useEffect(() => {
    if (!isOpen) return;
    return () => void claimFocus(() => opener.current as HTMLElement | null);
  }, [isOpen]);
}
