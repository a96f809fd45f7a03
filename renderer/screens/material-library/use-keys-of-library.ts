/*
 * Listens on the window for select all, undo and removal, and runs the matching action unless a
 * modal layer is open or the focus is in a field.
 */
import { useEffect } from 'react';
import { isModalLayerOpen } from '../../app/ui/presence-layer.js';
import { pressedKey } from '../../app/ui/pressed-key.js';
import { useNewest } from '../../app/ui/use-newest.js';

const fields = 'input, select, textarea, [contenteditable="true"]';

/** What keys do in the library, wherever the focus is, as on the canvas. */
export function useKeysOfLibrary(actions: { selectAll(): void; removeSelected(): void; undoRemoval(): void }): void {
  // The ref keeps one listener in place while the caller passes new actions on each render.
  const newest = useNewest(actions);
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      if (event.defaultPrevented || event.altKey || event.shiftKey || isModalLayerOpen()) return;
      if ((event.target as Element).closest?.(fields)) return;
      const hasPrimary = event.ctrlKey || event.metaKey;
      const key = pressedKey(event);
      if (hasPrimary && key === 'a') newest.current.selectAll();
      else if (hasPrimary && key === 'z') newest.current.undoRemoval();
      else if (!hasPrimary && (event.key === 'Delete' || event.key === 'Backspace')) newest.current.removeSelected();
      else return;
      // Reached after an action has run, so Ctrl+A does not also select the page's text; other
      // keys return earlier and keep their effect.
      event.preventDefault();
    };
    window.addEventListener('keydown', press);
    return () => window.removeEventListener('keydown', press);
  }, [newest]);
}
