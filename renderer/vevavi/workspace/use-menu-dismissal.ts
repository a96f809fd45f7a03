import { useEffect } from 'react';
import { useOutsideDismiss } from '../../app/ui/use-outside-dismiss.js';
import { useReturnedFocus } from '../../app/ui/use-returned-focus.js';
import { useVevaviView, useWindowParts } from '../context/window-parts.js';

/** Closes the menus of the canvas as soon as the user goes on elsewhere. */
export function useMenuDismissal(): void {
  const { view } = useWindowParts();
  const { hasContextMenu, hasNodeMenu } = useVevaviView(({ contextMenu, createNodeRequest }) => ({
    hasContextMenu: contextMenu !== undefined,
    hasNodeMenu: createNodeRequest !== undefined,
  }));
  useReturnedFocus(hasContextMenu || hasNodeMenu);
  useEffect(() => {
    if (!hasContextMenu) return;
    const close = () => view.update({ contextMenu: undefined });
    const onKeyDown = ({ key }: KeyboardEvent) => {
      if (key === 'Escape') close();
    };
    window.addEventListener('click', close);
    window.addEventListener('keydown', onKeyDown);
    return () => {
      window.removeEventListener('click', close);
      window.removeEventListener('keydown', onKeyDown);
    };
  }, [hasContextMenu, view]);

  useOutsideDismiss(hasNodeMenu, {
    // The button that opened the menu also closes it.
    contains: (target) => target instanceof Element && target.closest('.vevavi-node-type-menu, .stage__tool') !== null,
    onOutsideDismiss: () => view.update({ createNodeRequest: undefined }),
    pointerCapture: true,
  });
}
