import { useSyncExternalStore } from 'react';
import { hear } from '../../app/ui/hear.js';

/**
 * Whether the user is at work in the form of this card. What comes meanwhile leaves the form where it is: the next letters
 * would be orders to the canvas.
 */
export function useIsWriting(nodeId: string): boolean {
  return useSyncExternalStore(hearFocus, () => isWritingAt(nodeId));
}

export function isWritingAt(nodeId: string): boolean {
  const form = document.activeElement?.closest('form.generation-bar');
  return form?.closest<HTMLElement>('.node-bar')?.dataset.id === nodeId;
}

const hearFocus = (changed: () => void) => hear(document, { focusin: changed, focusout: changed });
