import type { PageMessage } from './page-messages.js';

/**
 * Escape means nothing to a document without scripts, but closes what the page shows it in. This function travels to the frame
 * as text and may use nothing from outside.
 */
export function passOnEscape(post: (message: PageMessage) => void): void {
  addEventListener('keydown', ({ key, code, ctrlKey, altKey, shiftKey, metaKey, isComposing }) => {
    const isPlain = !(ctrlKey || altKey || shiftKey || metaKey || isComposing);
    if (key !== 'Escape' || !isPlain) return;
    post({ kind: 'key', stroke: { key, code, control: false, alt: false, shift: false, meta: false } });
  });
}
