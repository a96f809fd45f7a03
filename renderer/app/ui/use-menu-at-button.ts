import { type RefObject, useRef } from 'react';
import { useContainerOutsideDismiss } from './use-outside-dismiss.js';

/**
 * Closes the menu that a button has opened in the same container when the user presses elsewhere, or Escape. That key goes
 * back to the button.
 */
export function useMenuAtButton(
  open: boolean,
  close: () => void,
): {
  container: RefObject<HTMLDivElement | null>;
  button: RefObject<HTMLButtonElement | null>;
  /** Closes the menu and goes back to the button: what had the focus is gone. */
  leave(): void;
} {
  const container = useRef<HTMLDivElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const leave = () => {
    close();
    button.current?.focus({ preventScroll: true });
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
