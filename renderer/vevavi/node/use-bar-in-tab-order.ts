import { type RefObject, useEffect, useLayoutEffect } from 'react';
import { claimFocus } from '../../app/ui/claim-focus.js';
import { hasOpenList } from '../../app/ui/has-open-list.js';
import { hear } from '../../app/ui/hear.js';
import { reachableIn } from '../../app/ui/reachable-elements.js';
import { nodeElement } from '../rules/node-element.js';

/**
 * Lets the Tab key go from a card to its bar and back. The bars lie behind all cards in the page, and a canvas may have
 * thousands. Escape goes back, too, and a bar that closes leaves the focus to its card.
 */
export function useBarInTabOrder(
  bar: RefObject<HTMLElement | null>,
  nodeId: string | null,
  onEscape?: () => void,
): void {
  useEffect(() => {
    if (nodeId === null) return;
    const keydown = (event: KeyboardEvent) => {
      const { current: element } = bar;
      const card = nodeElement(nodeId);
      if (event.defaultPrevented || !element || !card) return;
      const isInBar = element.contains(event.target as Node);
      if (event.key === 'Escape' && isInBar && !event.isComposing && !hasOpenList(element)) {
        // The canvas would let go of the card.
        event.stopPropagation();
        card.focus({ preventScroll: true });
        onEscape?.();
      }
      if (event.key !== 'Tab') return;
      const [first] = reachableIn(element);
      const leavesBar = event.shiftKey && event.target === first;
      const leavesCard = !event.shiftKey && event.target === (reachableIn(card).at(-1) ?? card);
      const target = leavesBar ? card : leavesCard ? first : undefined;
      if (!target) return;
      event.preventDefault();
      target.focus({ preventScroll: true });
    };
    return hear(document, { keydown });
  }, [bar, nodeId, onEscape]);
  useLayoutEffect(() => {
    const { current: element } = bar;
    return () => {
      if (nodeId === null || !element?.contains(document.activeElement)) return;
      // Whoever has pressed a tool goes on at the card that it has made.
      claimFocus(() => {
        const card = nodeElement(nodeId);
        return card?.matches('.selected') ? card : undefined;
      });
    };
  }, [bar, nodeId]);
}
