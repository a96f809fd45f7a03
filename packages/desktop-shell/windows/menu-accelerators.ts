/*
 * Finds the menu action that a key stroke calls for. The menu tree is flattened in menu order into
 * pairs of accelerator and action, roles taking theirs from a fixed table, and the first pair that
 * matches wins.
 */
import type { KeyStroke } from '../page-side/page-messages.js';
import type { MenuEntry, MenuRole } from '../shell-window.js';

export type WindowAction = 'close' | 'minimize' | 'reload' | 'developer-tools' | 'full-screen';
export type MenuAction = (() => void) | WindowAction | 'quit';

/** What the standard menus offer by key. Editing keys are the page's own. */
const roleAccelerators: Partial<Record<MenuRole, readonly (readonly [accelerator: string, action: MenuAction])[]>> = {
  quit: [['CommandOrControl+Q', 'quit']],
  'view-menu': [
    ['CommandOrControl+R', 'reload'],
    ['CommandOrControl+Shift+I', 'developer-tools'],
    ['F11', 'full-screen'],
  ],
  'window-menu': [
    ['CommandOrControl+M', 'minimize'],
    ['CommandOrControl+W', 'close'],
  ],
};

export function findMenuAction(
  entries: readonly MenuEntry[],
  stroke: KeyStroke,
  platform: NodeJS.Platform = process.platform,
): MenuAction | undefined {
  return accelerators(entries).find(([accelerator]) => matches(accelerator, stroke, platform === 'darwin'))?.[1];
}

function accelerators(entries: readonly MenuEntry[]): (readonly [string, MenuAction])[] {
  return entries.flatMap((entry) => {
    // A role decides alone: nested entries or an accelerator beside it are not looked at, and a
    // role without a row in the table adds nothing.
    if ('role' in entry) return roleAccelerators[entry.role] ?? [];
    if ('entries' in entry) return accelerators(entry.entries);
    return 'accelerator' in entry && entry.accelerator ? [[entry.accelerator, entry.click] as const] : [];
  });
}

/**
 * Modifiers must match exactly, not just be included. `CommandOrControl+Shift+I` gives the key `i`
 * and two modifiers; outside macOS it needs control and shift held, with alt and meta up. Letter
 * case is ignored for the key, since shift changes it, but not for modifier names.
 */
function matches(accelerator: string, stroke: KeyStroke, isMac: boolean): boolean {
  const parts = accelerator.split('+');
  const key = parts.pop()?.toLowerCase();
  const wanted = (...names: string[]) => parts.some((part) => names.includes(part));
  return (
    // A keyboard that writes other letters is asked for the key's place.
    (stroke.key.toLowerCase() === key || stroke.code.toLowerCase() === `key${key}`) &&
    stroke.control === wanted('Control', ...(isMac ? [] : ['CommandOrControl'])) &&
    stroke.meta === wanted('Command', ...(isMac ? ['CommandOrControl'] : [])) &&
    stroke.alt === wanted('Alt') &&
    stroke.shift === wanted('Shift')
  );
}
