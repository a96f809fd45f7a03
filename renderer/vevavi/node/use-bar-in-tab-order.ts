import { type RefObject, useEffect } from 'react';
import { reachableIn } from '../../app/ui/reachable-elements.js';

/**
 * Lets the Tab key go from a card to its bar and back. The bars lie behind all cards in the page, and a canvas may have
 * thousands.
 */
export function useBarInTabOrder(bar: RefObject<HTMLElement | null>, nodeId: string | null): void {
  useEffect(() => {
    if (nodeId === null) return;
    const onKeyDown = (event: KeyboardEvent) => {
      const card = document.querySelector<HTMLElement>(`.react-flow__node[data-id="${CSS.escape(nodeId)}"]`);
      if (event.key !== 'Tab' || event.defaultPrevented || !bar.current || !card) return;
      const [first] = reachableIn(bar.current);
      const leavesBar = event.shiftKey && event.target === first;
      const leavesCard = !event.shiftKey && event.target === (reachableIn(card).at(-1) ?? card);
      const target = leavesBar ? card : leavesCard ? first : undefined;
      if (!target) return;
      event.preventDefault();
      target.focus({ preventScroll: true });
    };
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, [bar, nodeId]);
}
