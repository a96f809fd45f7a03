import type { Rectangle, Size } from '../../../shared/contracts/foundation.js';
import { newCardSize } from '../../../shared/vevavi/new-card-gaps.js';
import type { FlowControl } from '../context/projected-node.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { othersInView } from '../node/others-in-view.js';
import { barMargins, placeBar } from '../node/place-bar.js';
import { onScreen, overlaps, placeOf } from '../rules/rectangles.js';

export interface PlaceAtCard {
  x: number;
  /** The upper edge, or the lower one of what grows up. */
  y: number;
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
  // A new text becomes wider while it is written, until the user has chosen how wide it is.
  const cardWidth = drawn.data.width === undefined ? Math.max(drawnWidth, newCardSize.width) : drawnWidth;
  const card = onScreen({ ...corner, width: cardWidth }, viewport);
  if (!overlaps(card, { x: 0, y: 0, width, height })) return undefined;
  const board = { width, height };
  const cards = cardsOnStage(flow, board, nodeId);
  const placeOn = (stage: Size, bar: Size) => {
    const place = placeBar({ card, bar, side: 'bottom', stage, others: cards });
    return place && { ...bar, ...place };
  };
  const widths = [size.width, ...narrowWidths.map((narrow) => Math.min(size.width, narrow))];
  const onBoard = [size.height, Math.min(size.height, lowHeight)]
    .flatMap((barHeight) => widths.map((barWidth) => ({ width: barWidth, height: barHeight })))
    .map((bar) => placeOn(board, bar))
    .find((place) => place && !overlaps(card, place));
  // Only where it would hide the very card, it covers a part of the conversation.
  const place = onBoard ?? placeOn({ width: window.innerWidth - left, height }, size);
  if (!place) return undefined;
  const isBeside = place.y < card.y + card.height;
  const end = place.y + place.height;
  const growsUp = isBeside && (end <= card.y || (place.y + end) / 2 > height / 2);
  const room = growsUp ? end - barMargins.top : height - barMargins.bottom - place.y;
  return {
    x: left + place.x,
    y: top + (growsUp ? end : place.y),
    width: place.width,
    growsUp,
    maxHeight: Math.max(room, place.height),
  };
}

/** What the user sees of the cards, but for this one. */
export function cardsOnStage(flow: FlowControl, stage: Size, nodeId = ''): readonly Rectangle[] {
  const nodes = new Map(
    flow.getNodes().flatMap(({ id }) => {
      const node = flow.getInternalNode(id);
      return node ? [[id, node]] : [];
    }),
  );
  return othersInView({ nodes, edges: flow.getEdges() }, { nodeId, viewport: flow.getViewport(), stage }) ?? [];
}

/** A long text can still be read so, and beside a card that fills the height of the canvas in the narrower one. */
const narrowWidths = [380, 320];
/** Some lines of a text that scrolls, and what stands around them. */
const lowHeight = 200;
