import { startTransition, useEffect, useMemo, useState } from 'react';
import type { VevaviNode, VevaviViewport } from '../../../shared/contracts/vevavi.js';
import { isLargeVevavi } from '../flow/use-view-nodes.js';

/** By then the first cards are drawn, and a hand that is on the canvas already has got its answer. */
const headStartMs = 150;
/** Beyond the window, in its pixels: what a first small move brings into view. */
const margin = 200;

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

/** With all groups and their members, which are drawn with regard to each other. All, if there is nothing in view. */
function cardsInView(nodes: VevaviNode[], { x, y, zoom }: VevaviViewport): VevaviNode[] {
  const isNear = (start: number, length: number, windowLength: number) =>
    start * zoom < windowLength + margin && (start + length) * zoom > -margin;
  const shown = nodes.filter(
    ({ kind, groupId, position, size }) =>
      kind === 'group' ||
      groupId !== undefined ||
      (isNear(position.x + x / zoom, size?.width ?? 0, window.innerWidth) &&
        isNear(position.y + y / zoom, size?.height ?? 0, window.innerHeight)),
  );
  return shown.length > 0 ? shown : nodes;
}
