import { useEffect } from 'react';
import { hear } from '../../../app/ui/hear.js';
import { isInside } from '../../rules/rectangles.js';
import { type FlowStores, isCard, placedIn, vevaviArea } from './placed-cards.js';

/** The reach of a card in window pixels: the handles beside it belong to it. */
const reach = 32;

/** The card under the pointer becomes an element, so that it can be taken hold of like any other. */
export function usePointedCard(
  stores: FlowStores,
  isFar: boolean,
  onPointedNodeChange: (nodeId?: string) => void,
): void {
  useEffect(() => {
    const { domNode } = stores.optionsStore.getState();
    if (!isFar || !domNode) return;
    let pointedId: string | undefined;
    const pointermove = ({ clientX, clientY }: PointerEvent) => {
      // A rubber band passes over cards without taking hold of any.
      if (stores.selectionStore.getState().userSelectionRect) return;
      const { left, top } = domNode.getBoundingClientRect();
      const { width: tolerance, ...point } = vevaviArea(stores, {
        x: clientX - left,
        y: clientY - top,
        width: reach,
        height: reach,
      });
      const near = { x: point.x - tolerance, y: point.y - tolerance, width: 2 * tolerance, height: 2 * tolerance };
      const cards = placedIn(stores, near).filter(isCard);
      const isHeld = cards.some(
        (card) => card.node.id === pointedId && (card.node.dragging || isInside(card, point, tolerance)),
      );
      const pointed = cards.findLast((card) => isInside(card, point))?.node.id;
      if (pointed === undefined ? isHeld : pointed === pointedId) return;
      pointedId = pointed;
      onPointedNodeChange(pointed);
    };
    return hear(domNode, { pointermove });
  }, [stores, isFar, onPointedNodeChange]);
}
