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
  const place = sizesFor(size)
    .map((bar) => {
      const { cost, ...corner } = placeBar({ card, bar, side: 'bottom', stage: board, others: cards });
      return { ...bar, ...corner, cost: cost + costOfLess(size, bar) };
    })
    .reduce((best, next) => (next.cost < best.cost ? next : best));
  const isBeside = place.y < card.y + card.height;
  const end = place.y + place.height;
  const growsUp = isBeside && (end <= card.y || (place.y + end) / 2 > height / 2);
  const room = growsUp ? end - barMargins.top : height - barMargins.bottom - place.y;
  return {
    x: left + place.x,
    y: top + (growsUp ? end : place.y),
    width: place.width,
    growsUp,
    // Where it is low, something lies around it.
    maxHeight: place.height < size.height ? place.height : Math.max(room, place.height),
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

/** A text can still be written in a narrower or lower one, where the whole would lie over cards. */
function sizesFor({ width, height }: Size): Size[] {
  const heights = [height, ...lowHeights.filter((low) => low < height)];
  const widths = [width, ...narrowWidths.filter((narrow) => narrow < width)];
  return heights.flatMap((height) => widths.map((width) => ({ width, height })));
}

const narrowWidths = [380, 320];
/** The last has two lines of a text that scrolls, and what stands around them. */
const lowHeights = [300, 200, 168];

/** Compared with what it costs to lie on other cards. */
const costOfLess = (whole: Size, less: Size) => (whole.width - less.width) / 200 + (whole.height - less.height) / 60;
