import type { Rectangle, Size } from '../../../shared/contracts/foundation.js';
import { newCardSize } from '../../../shared/vevavi/new-card-gaps.js';
import type { FlowControl } from '../context/projected-node.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { othersInView } from '../node/others-in-view.js';
import { barMargins, type PlacedBar, placeBar, placeBars } from '../node/place-bar.js';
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
  /** How it has come to stand at its card, and in which view. */
  bar: PlacedBar;
  view: string;
  /** Something lies around it. */
  isLow: boolean;
}

/**
 * Where in the window a text is written: beside its card, which it leaves in sight, as it does what lies around that. It goes
 * along from where it was before, and may take a better place in a view that is still the same. Nobody opens it out of sight.
 */
export function placeAtCard(
  { flow, stage: { current: stage } }: Pick<VevaviContext, 'flow' | 'stage'>,
  nodeId: string,
  size: Size,
  before?: PlaceAtCard,
): PlaceAtCard | undefined {
  const drawn = flow?.getInternalNode(nodeId);
  if (!flow || !drawn || !stage) return undefined;
  const { left, top, width, height } = stage.getBoundingClientRect();
  const viewport = flow.getViewport();
  const { width: drawnWidth, ...corner } = placeOf(drawn);
  // A new text becomes wider while it is written, until the user has chosen how wide it is.
  const cardWidth = drawn.data.width === undefined ? Math.max(drawnWidth, newCardSize.width) : drawnWidth;
  const card = onScreen({ ...corner, width: cardWidth }, viewport);
  if (!before && !overlaps(card, { x: 0, y: 0, width, height })) return undefined;
  const scene = { card, stage: { width, height }, others: cardsOnStage(flow, { width, height }, nodeId) };
  const costOf = (bar: Size) => placeBar({ ...scene, bar, side: 'bottom' }).cost + costOfLess(size, bar);
  const opened = before?.bar ?? cheapest(sizesFor(size), costOf);
  const prompt = { width: opened.width, height: opened.height, isOpened: true };
  const view = Object.values(viewport).join();
  const since = view === before?.view ? 'still' : 'moving';
  const bar = placeBars(scene, { prompt }, { stood: { prompt: before?.bar }, since }).prompt!;
  const end = bar.y + bar.height;
  const side = bar.openedAt?.side;
  // What it does not need yet lies on the side away from the card.
  const isAbove = side === 'top' || (side !== 'bottom' && bar.y + end < 2 * card.y + card.height);
  const growsUp = before && before.bar.openedAt === bar.openedAt ? before.growsUp : isAbove;
  const room = growsUp ? end - barMargins.top : height - barMargins.bottom - bar.y;
  const isLow = before?.isLow ?? bar.height < size.height;
  return {
    x: left + bar.x,
    y: top + (growsUp ? end : bar.y),
    width: bar.width,
    growsUp,
    maxHeight: isLow ? bar.height : Math.max(room, bar.height),
    bar,
    view,
    isLow,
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

/**
 * A text can still be written in a narrower or lower one, where the whole would lie over cards. A short one asks for room in
 * which it can grow.
 */
function sizesFor({ width, height }: Size): Size[] {
  const heights = [Math.max(height, usualHeight), height, ...lowHeights.filter((low) => low < height)];
  const widths = [width, ...narrowWidths.filter((narrow) => narrow < width)];
  return heights.flatMap((height) => widths.map((width) => ({ width, height })));
}

const narrowWidths = [380, 320];
/** Eight lines of a text that scrolls, and what stands around them. */
const usualHeight = 300;
/** A line less each, down to three. */
const lowHeights = Array.from({ length: 6 }, (_, lines) => usualHeight - 25 * lines);

function cheapest(sizes: readonly Size[], costOf: (size: Size) => number): Size {
  const costs = sizes.map(costOf);
  return sizes[costs.indexOf(Math.min(...costs))]!;
}

/** Compared with what it costs to lie on other cards. Hiding much of what is to be read is for where nothing else is left. */
function costOfLess(whole: Size, less: Size): number {
  const missing = Math.max(whole.height, usualHeight) - less.height;
  const hidden = Math.max(0, Math.min(whole.height, usualHeight) - less.height);
  return (whole.width - less.width) / 200 + missing / 60 + (hidden / 15) ** 2;
}
