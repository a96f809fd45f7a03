import { useOutsideDismiss } from '../../app/ui/use-outside-dismiss.js';
import { useReturnedFocus } from '../../app/ui/use-returned-focus.js';
import { useVevaviView, useWindowParts } from '../context/window-parts.js';

/** Closes the menus of the canvas as soon as the user goes on elsewhere. */
export function useMenuDismissal(): void {
  const { view } = useWindowParts();
  const hasContextMenu = useVevaviView(({ contextMenu }) => contextMenu !== undefined);
  const hasNodeMenu = useVevaviView(({ createNodeRequest }) => createNodeRequest !== undefined);
  useReturnedFocus(hasContextMenu || hasNodeMenu);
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
