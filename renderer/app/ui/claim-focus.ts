import { afterFrames } from './after-frames.js';

/** Nobody has it, or only something that is just closing. */
export function isFocusUnclaimed(): boolean {
  const { activeElement } = document;
  return !activeElement || activeElement === document.body || activeElement.closest('[inert]') !== null;
}

/**
 * Puts the focus where the user goes on when what had it is gone: the next key would begin at the top of the page. Answers
 * how to cancel it.
 */
export function claimFocus(find: () => HTMLElement | null | undefined): () => void {
  const claim = () => {
    const element = isFocusUnclaimed() ? find() : undefined;
    element?.focus({ preventScroll: true });
    // Whoever uses the mouse keeps what they see in its place.
    if (element?.matches(':focus-visible')) element.scrollIntoView({ block: 'nearest' });
  };
  // A key that is pressed meanwhile would be one of the canvas.
  claim();
  // What is being drawn may not have been there yet, or take away what was.
  return afterFrames(2, claim);
}
