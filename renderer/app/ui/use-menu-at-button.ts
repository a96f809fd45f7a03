import { type RefObject, useRef } from 'react';
import { isFocusUnclaimed } from './claim-focus.js';
import { useContainerOutsideDismiss } from './use-outside-dismiss.js';

/**
 * Closes the menu that a button has opened in the same container when the user presses elsewhere, or Escape. That key goes
 * back to where the user was: at the button, or at a card whose tools leave the focus there.
 */
export function useMenuAtButton(
  open: boolean,
  close: () => void,
): {
  container: RefObject<HTMLDivElement | null>;
  button: RefObject<HTMLButtonElement | null>;
  /** Closes the menu and goes back to where the user was: what has the focus is gone. */
  leave(): void;
} {
  const container = useRef<HTMLDivElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const before = useRef<HTMLElement>(null);
  const wasOpen = useRef(false);
  // Read while drawing: the menu takes the focus as soon as it is there.
  if (open && !wasOpen.current) before.current = placeOutsideMenus();
  wasOpen.current = open;
  const leave = () => {
    close();
    const { current: last } = before;
    (last?.isConnected ? last : button.current)?.focus({ preventScroll: true });
  };
  useContainerOutsideDismiss({
    enabled: open,
    containerRef: container,
    onOutsideDismiss: close,
    onEscapeDismiss: leave,
    pointerCapture: true,
  });
  return { container, button, leave };
}

/** Where the user was, unless in a menu: whichever that is closes now. */
function placeOutsideMenus(): HTMLElement | null {
  const element = isFocusUnclaimed() ? null : (document.activeElement as HTMLElement);
  return element?.closest('[role=menu]') ? null : element;
}
