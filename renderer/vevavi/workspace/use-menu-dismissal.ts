import { useEffect } from 'react';
import { hear } from '../../app/ui/hear.js';
import { useOutsideDismiss } from '../../app/ui/use-outside-dismiss.js';
import { useReturnedFocus } from '../../app/ui/use-returned-focus.js';
import { useVevaviView, useWindowParts } from '../context/window-parts.js';

/** How the canvas is without its menus. They stand at a place on it, and so close when it moves, too. */
export const noMenu = { contextMenu: undefined, createNodeRequest: undefined };

/** What moves in a menu, chooses or closes, and the keys that do nothing alone. */
const menuKeys = /^(Arrow.*|Home|End|Enter| |Tab|Escape|Shift|Control|Alt|Meta)$/;

/** Closes the menus of the canvas as soon as the user goes on elsewhere. */
export function useMenuDismissal(): void {
  const { view } = useWindowParts();
  const hasContextMenu = useVevaviView(({ contextMenu }) => contextMenu !== undefined);
  const hasNodeMenu = useVevaviView(({ createNodeRequest }) => createNodeRequest !== undefined);
  const isOpen = hasContextMenu || hasNodeMenu;
  useReturnedFocus(isOpen);
  useEffect(() => {
    if (!isOpen) return;
    // What the canvas would do with the key could not be seen behind the menu.
    const keydown = (event: KeyboardEvent) => {
      if (menuKeys.test(event.key) && !event.ctrlKey && !event.metaKey) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      view.update(noMenu);
    };
    return hear(window, { keydown }, { capture: true });
  }, [isOpen, view]);
  useOutsideDismiss(hasContextMenu, {
    contains: (target) => target instanceof Element && target.closest('.vevavi-node-context-menu') !== null,
    onOutsideDismiss: () => view.update({ contextMenu: undefined }),
    pointerCapture: true,
  });
  useOutsideDismiss(hasNodeMenu, {
    // The button that opened the menu also closes it.
    contains: (target) => target instanceof Element && target.closest('.vevavi-node-type-menu, .stage__tool') !== null,
    onOutsideDismiss: () => view.update({ createNodeRequest: undefined }),
    pointerCapture: true,
  });
}
