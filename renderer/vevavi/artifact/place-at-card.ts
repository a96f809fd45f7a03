import type { Point, Size } from '../../../shared/contracts/foundation.js';
import { newCardSize } from '../../../shared/vevavi/new-card-gaps.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { othersInView } from '../node/others-in-view.js';
import { placeBar } from '../node/place-bar.js';
import { onScreen, overlaps, placeOf } from '../rules/rectangles.js';

export interface PlaceAtCard extends Point {
  /** Upwards, it neither comes over the card nor leaves the window. */
  growsUp: boolean;
}

/**
 * Where in the window a text is written: beside its card, which it leaves in sight, as it does what lies around that. Nowhere
 * while the card itself is out of sight.
 */
export function placeAtCard(
  { flow, stage: { current: stage } }: Pick<VevaviContext, 'flow' | 'stage'>,
  nodeId: string,
  size: Size,
): PlaceAtCard | undefined {
  const drawn = flow?.getInternalNode(nodeId);
  if (!flow || !drawn || !stage) return undefined;
  const { left, top, width, height } = stage.getBoundingClientRect();
  const viewport = flow.getViewport();
  const { width: drawnWidth, ...corner } = placeOf(drawn);
  // A new text becomes wider while it is written.
  const card = onScreen({ ...corner, width: Math.max(drawnWidth, newCardSize.width) }, viewport);
  if (!overlaps(card, { x: 0, y: 0, width, height })) return undefined;
  const nodes = new Map(
    flow.getNodes().flatMap(({ id }) => {
      const node = flow.getInternalNode(id);
      return node ? [[id, node]] : [];
    }),
  );
  const board = { width, height };
  const cards = othersInView({ nodes, edges: flow.getEdges() }, { nodeId, viewport, stage: board }) ?? [];
  const wish = { card, bar: size, side: 'bottom' } as const;
  const onBoard = placeBar({ ...wish, stage: board, others: cards });
  // Only where it would hide the very card, it covers a part of the conversation.
  const isOnBoard = onBoard && !overlaps(card, { ...size, ...onBoard });
  const place = isOnBoard
    ? onBoard
    : placeBar({ ...wish, stage: { width: window.innerWidth - left, height }, others: cards });
  if (!place) return undefined;
  const isBeside = place.y < card.y + card.height;
  const growsUp = isBeside && (place.y + size.height <= card.y || place.y + size.height / 2 > height / 2);
  return { x: left + place.x, y: top + place.y, growsUp };
}
