import type { KeyboardEvent } from 'react';
import { composerDrafts } from '../../agent/composer/composer-drafts.js';
import { stepOfKey } from '../../app/ui/pressed-key.js';

/** The keys of undo and redo, wherever in the bar of a card the focus is. Answers whether there was such a step. */
export function stepInBar(event: KeyboardEvent, entryKey: string): boolean {
  const direction = stepOfKey(event);
  const isTaken = direction !== undefined && composerDrafts[direction](entryKey);
  if (isTaken) keepFromCanvas(event);
  return isTaken;
}

export function keepFromCanvas(event: KeyboardEvent): void {
  event.preventDefault();
  event.stopPropagation();
}
