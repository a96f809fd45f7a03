import type { KeyboardEvent } from 'react';

/** The keys of menus and lists: the arrows go round, Home and End to the ends. Entries that cannot be chosen are passed over. */
export function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  moveAmong(event, ':is([role="menuitem"], [role="option"])', event.key);
}

/** Moves the focus among plain buttons. Some lie side by side, so all four arrows lead on. */
export function moveFocusAmongButtons(event: KeyboardEvent<HTMLElement>): void {
  const key = { ArrowRight: 'ArrowDown', ArrowLeft: 'ArrowUp' }[event.key] ?? event.key;
  moveAmong(event, 'button', key);
}

function moveAmong(event: KeyboardEvent<HTMLElement>, selector: string, key: string): void {
  const entries = [...event.currentTarget.querySelectorAll<HTMLElement>(`${selector}:not(:disabled)`)];
  const current = entries.indexOf(document.activeElement as HTMLElement);
  const target = {
    ArrowDown: (current + 1) % entries.length,
    ArrowUp: (current <= 0 ? entries.length : current) - 1,
    Home: 0,
    End: entries.length - 1,
  }[key];
  if (target === undefined) return;
  event.preventDefault();
  entries[target]?.focus();
}
