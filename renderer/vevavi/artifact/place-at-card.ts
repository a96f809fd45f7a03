import type { Point, Size } from '../../../shared/contracts/foundation.js';
import { newCardSize } from '../../../shared/vevavi/new-card-gaps.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { othersInView } from '../node/others-in-view.js';
import { barMargins, placeBar } from '../node/place-bar.js';
import { onScreen, overlaps, placeOf } from '../rules/rectangles.js';

export interface PlaceAtCard extends Point {
  /** Narrower than asked for where that keeps it on the canvas. */
  width: number;
  /** Upwards, it does not come over the card. */
  growsUp: boolean;
  /** Higher, it would cover the bars of the canvas: it scrolls instead. */
  maxHeight: number;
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
  const placeOn = (stage: Size, bar: Size) => {
    const place = placeBar({ card, bar, side: 'bottom', stage, others: cards });
    return place && { ...bar, ...place };
  };
  const onBoard = [size.width, Math.min(size.width, narrowWidth)]
    .map((barWidth) => placeOn(board, { ...size, width: barWidth }))
    .find((place) => place && !overlaps(card, place));
  // Only where it would hide the very card, it covers a part of the conversation.
  const place = onBoard ?? placeOn({ width: window.innerWidth - left, height }, size);
  if (!place) return undefined;
  const isBeside = place.y < card.y + card.height;
  const growsUp = isBeside && (place.y + size.height <= card.y || place.y + size.height / 2 > height / 2);
  const room = growsUp ? place.y + size.height - barMargins.top : height - barMargins.bottom - place.y;
  return {
    x: left + place.x,
    y: top + place.y,
    width: place.width,
    growsUp,
    maxHeight: Math.max(room, size.height),
  };
}

/** A long text can still be read so. */
const narrowWidth = 380;
