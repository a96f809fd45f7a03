import type { MessageKey } from '../../app/locale/message-catalog.js';

export interface Shortcut {
  /** The keys as printed on them, or a text that says what to do with the mouse. */
  keys: string | { text: MessageKey };
  /** Other keys that do the same. */
  otherKeys?: string;
  label: MessageKey;
}

export interface ShortcutGroup {
  title: MessageKey;
  shortcuts: Shortcut[];
}

/** What the keys do on the canvas. `workspace/use-vevavi-keys.ts` carries it out. */
export const vevaviShortcutGroups: readonly ShortcutGroup[] = [
  {
    title: 'shortcuts.group.selection',
    shortcuts: [
      { keys: 'V', label: 'shortcuts.toggleSelectPan' },
      { keys: { text: 'shortcuts.clickNode' }, label: 'shortcuts.selectNode' },
      {
        keys: { text: 'shortcuts.openNode' },
        label: 'shortcuts.openNodeDetail',
      },
      { keys: { text: 'shortcuts.modClick' }, label: 'shortcuts.toggleSelection' },
      { keys: '⌘ / Ctrl + A', label: 'shortcuts.selectAll' },
      { keys: 'Esc', label: 'shortcuts.clearSelection' },
    ],
  },
  {
    title: 'shortcuts.group.moving',
    shortcuts: [
      { keys: { text: 'shortcuts.wheel' }, label: 'shortcuts.pan' },
      { keys: { text: 'shortcuts.modWheel' }, label: 'shortcuts.zoom' },
    ],
  },
  {
    title: 'shortcuts.group.editing',
    shortcuts: [
      { keys: '← ↑ ↓ →', label: 'shortcuts.moveNodes' },
      { keys: '⌘ / Ctrl + C', label: 'shortcuts.copyNodes' },
      { keys: '⌘ / Ctrl + V', label: 'shortcuts.pasteNodes' },
      { keys: 'Delete / Backspace', label: 'shortcuts.deleteNodes' },
    ],
  },
  {
    title: 'shortcuts.group.history',
    shortcuts: [
      { keys: '⌘ / Ctrl + Z', label: 'common.undo' },
      { keys: '⇧⌘Z / Ctrl + Shift + Z', otherKeys: '⌘ / Ctrl + Y', label: 'vevavi.menu.redo' },
    ],
  },
];
