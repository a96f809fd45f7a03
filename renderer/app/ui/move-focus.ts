import type { KeyboardEvent } from 'react';

/** The keys of menus and lists: the arrows go round, Home and End to the ends. Entries that cannot be chosen are passed over. */
export function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const entries = [
    ...event.currentTarget.querySelectorAll<HTMLElement>(':is([role="menuitem"], [role="option"]):not(:disabled)'),
  ];
  const current = entries.indexOf(document.activeElement as HTMLElement);
  const target = {
    ArrowDown: (current + 1) % entries.length,
    ArrowUp: (current <= 0 ? entries.length : current) - 1,
    Home: 0,
    End: entries.length - 1,
  }[event.key];
  if (target === undefined) return;
  event.preventDefault();
  entries[target]?.focus();
}
