import type { PageMessage } from './page-messages.js';
import type { PreventUnseen } from './prevent-unseen.js';

/**
 * Keeps from the page's window what belongs to a browser: its keys (a new tab, print, search), zooming with the wheel, opening
 * a dropped file, the context menu. Its zoom keys stay, for who needs larger text. The page gets each event first and as if
 * nobody had touched it. Keys of which it makes no use go to the shell, which knows the menu's. This function travels to the
 * page as text and may use nothing from outside.
 */
export function holdBackBrowser(post: (message: PageMessage) => void, preventUnseen: PreventUnseen): void {
  const editingKeys = new Set(['a', 'c', 'v', 'x', 'y', 'z', 'home', 'end', 'enter', 'backspace', 'delete', 'insert']);
  const arrows = new Set(['arrowleft', 'arrowright', 'arrowup', 'arrowdown']);
  const zoomKeys = new Set(['+', '=', '-', '0']);

  function isEditing({ key, code, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
    // A keyboard that writes other letters, such as Russian or Greek, is asked for the key's place, as the browser does.
    const isForeignLetter = /^[\p{L}\p{M}]/u.test(key) && !/^\p{Script=Latin}/u.test(key);
    const name = (isForeignLetter ? code.replace('Key', '') : key).toLowerCase();
    // With shift, the browser has its own use for these: its developer tools, and the list of its tabs.
    if (shiftKey && ['a', 'c'].includes(name)) return false;
    // With alt, the arrows go back and forth in the browser's history.
    return (ctrlKey || metaKey) && !altKey && (editingKeys.has(name) || arrows.has(name));
  }

  function isZooming({ key, code, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
    // French keyboards write their digits with shift.
    return (ctrlKey || metaKey) && !altKey && (zoomKeys.has(key) || code === 'Digit0');
  }

  addEventListener(
    'keydown',
    (event) => {
      const { key, code, ctrlKey: control, altKey: alt, shiftKey: shift, metaKey: meta } = event;
      const isModifier = ['Control', 'Alt', 'Shift', 'Meta', 'AltGraph'].includes(key);
      const isTaskManager = shift && key === 'Escape';
      const isCommand = control || alt || meta || isTaskManager || /^F\d+$/.test(key);
      // AltGr writes characters, although some systems report it as control and alt.
      if (isModifier || !isCommand || event.isComposing || event.getModifierState('AltGraph')) return;
      if (isEditing(event) || isZooming(event)) return;
      const isUsed = preventUnseen(event);
      setTimeout(() => {
        if (!isUsed()) post({ kind: 'key', stroke: { key, code, control, alt, shift, meta } });
      });
    },
    { capture: true },
  );

  addEventListener(
    'wheel',
    (event) => {
      if (event.ctrlKey) preventUnseen(event);
    },
    { capture: true, passive: false },
  );

  function isTextMove({ dataTransfer, target }: DragEvent): boolean {
    const isField = target instanceof Element && target.closest('input, textarea, [contenteditable]') !== null;
    return isField && !dataTransfer?.types.includes('Files');
  }

  for (const type of ['dragover', 'drop'] as const) {
    addEventListener(type, (event) => isTextMove(event) || preventUnseen(event), { capture: true });
    addEventListener(type, (event) => {
      if (!event.defaultPrevented && !isTextMove(event) && event.dataTransfer) event.dataTransfer.dropEffect = 'none';
    });
  }

  addEventListener('contextmenu', (event) => void preventUnseen(event), { capture: true });
}
