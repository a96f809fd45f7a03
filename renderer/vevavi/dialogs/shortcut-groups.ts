import type { MessageKey } from '../../app/locale/message-catalog.js';
import { isBuilt, type VevaviPart } from '../rules/unbuilt.js';

export interface Shortcut {
  /** As printed on the keys, or a text that says what to do with the mouse. */
  keys: string | { text: MessageKey };
  label: MessageKey;
  /** Left out without it. */
  needs?: VevaviPart;
}

export interface ShortcutGroup {
  title: MessageKey;
  shortcuts: Shortcut[];
}

const groups: readonly ShortcutGroup[] = [
  {
    title: 'shortcuts.group.selection',
    shortcuts: [
      { keys: 'V', label: 'shortcuts.toggleSelectPan' },
      { keys: { text: 'shortcuts.clickNode' }, label: 'shortcuts.selectNode' },
      {
        keys: { text: 'shortcuts.openNode' },
        // The longer text also speaks of the settings that a draft shows.
        label: isBuilt('picture-generation') ? 'shortcuts.openNodeDetail' : 'vevavi.menu.viewEdit',
      },
      { keys: { text: 'shortcuts.modClick' }, label: 'shortcuts.toggleSelection' },
      { keys: '⌘ / Ctrl + A', label: 'shortcuts.selectAll' },
      { keys: 'Esc', label: 'shortcuts.clearSelection' },
    ],
  },
  {
    title: 'shortcuts.group.editing',
    shortcuts: [
      { keys: '⌘ / Ctrl + C', label: 'shortcuts.copyNodes', needs: 'clipboard' },
      { keys: '⌘ / Ctrl + V', label: 'shortcuts.pasteNodes', needs: 'clipboard' },
      { keys: 'Delete / Backspace', label: 'shortcuts.deleteNodes' },
    ],
  },
  {
    title: 'shortcuts.group.history',
    shortcuts: [
      { keys: '⌘ / Ctrl + Z', label: 'shortcuts.undo' },
      { keys: '⇧⌘Z / Ctrl + Shift + Z', label: 'shortcuts.redo' },
      { keys: '⌘ / Ctrl + Y', label: 'shortcuts.redo' },
    ],
  },
];

/** What the keys do on the canvas. `workspace/use-vevavi-keys.ts` carries it out. */
export function vevaviShortcutGroups(): ShortcutGroup[] {
  return groups.map(({ title, shortcuts }) => ({ title, shortcuts: shortcuts.filter(({ needs }) => isBuilt(needs)) }));
}
