import type { KeyboardEvent } from 'react';

/** Sends a form out of a text in which Enter begins a new line. Does what its button does, so nothing while that is disabled. */
export function submitWithKey(event: KeyboardEvent<HTMLFormElement>): void {
  if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || event.nativeEvent.isComposing) return;
  event.preventDefault();
  // Held down, it would also send the dialog that comes next, which may cost something.
  if (!event.repeat) event.currentTarget.querySelector<HTMLButtonElement>('button[type="submit"]')?.click();
}
