import { useEffect } from 'react';
import { useOutsideDismiss } from '../../app/ui/use-outside-dismiss.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useReturnedFocus } from '../navigation/use-returned-focus.js';

/** Closes the menus of the canvas as soon as the user goes on elsewhere. */
export function useMenuDismissal({ view }: VevaviContext): void {
  const { contextMenu, createNodeRequest } = view.state;
  const hasContextMenu = contextMenu !== undefined;
  useReturnedFocus(hasContextMenu || createNodeRequest !== undefined);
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

  useOutsideDismiss(createNodeRequest !== undefined, {
    // The button that opened the menu also closes it.
    contains: (target) => target instanceof Element && target.closest('.vevavi-node-type-menu, .stage__tool') !== null,
    onOutsideDismiss: () => view.update({ createNodeRequest: undefined }),
    pointerCapture: true,
  });
}
