import { startTransition, useEffect, useMemo, useState } from 'react';
import type { VevaviNode, VevaviViewport } from '../../../shared/contracts/vevavi.js';
import { isLargeVevavi } from '../flow/use-view-nodes.js';

/** How long the first cards get to be drawn; a hand that is on the canvas already has got its answer by then. */
const headStartMs = 150;
/** How far beyond the window, in its pixels, cards count as seen: a first small move brings them into view. */
const margin = 200;
/** The canvas is never narrower, whatever stands beside it. */
const leastStageWidth = 268;

/** A large canvas stands there sooner when the cards in view come first. All others follow at once. */
export function useCardsInViewFirst(vevaviId: string, nodes: VevaviNode[], viewport?: VevaviViewport): VevaviNode[] {
  const [completeId, setCompleteId] = useState<string>();
  const isComplete = completeId === vevaviId;
  useEffect(() => {
    const timer = setTimeout(() => startTransition(() => setCompleteId(vevaviId)), headStartMs);
    return () => clearTimeout(timer);
  }, [vevaviId]);
  return useMemo(
    () => (isComplete || !viewport || !isLargeVevavi(nodes) ? nodes : cardsInView(nodes, viewport)),
    [isComplete, nodes, viewport],
  );
}

/**
 * The cards in view, with all groups and their members, which are drawn with regard to each other. Where perhaps
 * nothing is in view, the canvas will open as a whole, which takes all cards.
 */
function cardsInView(nodes: VevaviNode[], { x, y, zoom }: VevaviViewport): VevaviNode[] {
  const isWithin = ({ position, size }: VevaviNode, from: number, width: number, height: number) => {
    const [left, top] = [position.x * zoom + x, position.y * zoom + y];
    const [right, bottom] = [left + (size?.width ?? 0) * zoom, top + (size?.height ?? 0) * zoom];
    return left < width && top < height && right > from && bottom > from;
  };
  const isAlone = ({ kind, groupId }: VevaviNode) => kind !== 'group' && groupId === undefined;
  const isSurelyInView = (node: VevaviNode) =>
    isAlone(node) && isWithin(node, 0, leastStageWidth, window.innerHeight / 2);
  if (!nodes.some(isSurelyInView)) return nodes;
  const [width, height] = [window.innerWidth + margin, window.innerHeight + margin];
  return nodes.filter((node) => !isAlone(node) || isWithin(node, -margin, width, height));
}
