import type { Point, Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import type { VevaviPastePlacement } from '../../../../shared/contracts/vevavi.js';
import { isFinitePoint, isWithinVevavi, positionWithinVevavi, wholeCoordinate } from '../domain/vevavi-position.js';
import { bestPlace, type Offer, offerRings, type Reach } from './best-place.js';
import { RectangleGrid } from './rectangle-grid.js';
import { overlapOf } from './rectangles.js';

/** What cards keep between them. */
export const placementGap = 24;

const widestGap = 240;
const widestEdgeMargin = 32;

const clamp = (value: number, lowest: number, highest: number) => Math.max(lowest, Math.min(highest, value));

/** A place near the preferred one that keeps the gap to everything that is there already. */
export function chooseNearestFreeVevaviPosition(input: {
  preferredPosition: Point;
  nodeSize: Size;
  occupiedBounds: readonly Rectangle[];
  gap?: number;
}): Point {
  const gap = clamp(input.gap ?? placementGap, 0, widestGap);
  const occupied = new RectangleGrid(input.occupiedBounds, gap);
  return nearestFreePosition(input.preferredPosition, input.nodeSize, occupied, gap);
}

/**
 * Finds the nearest free position for callers that place one after the other. `occupied` keeps the
 * gap. `lastCorner` is how far from the position the farthest card begins, where several are placed as one.
 */
export function nearestFreePosition(
  preferred: Point,
  size: Size,
  occupied: RectangleGrid,
  gap: number,
  lastCorner: Point = { x: 0, y: 0 },
): Point {
  const centre = positionWithinVevavi(preferred);
  const offerPlaces = (offerAny: Offer, reach: Reach) => {
    const offer = (x: number, y: number) => {
      if (isWithinVevavi({ x, y }) && isWithinVevavi({ x: x + lastCorner.x, y: y + lastCorner.y })) offerAny(x, y);
    };
    offer(centre.x, centre.y);
    offerRings(centre, size, offer, reach);
    for (const { x, y, width, height } of occupied.inLineWith(
      { ...centre, width: size.width, height: size.height },
      reach(),
    )) {
      offer(x + width, centre.y);
      offer(x - size.width, centre.y);
      offer(centre.x, y + height);
      offer(centre.x, y - size.height);
      offer(x + width, y + gap);
      offer(x + gap, y + height);
    }
  };
  return bestPlace(offerPlaces, centre, size, occupied);
}

/** Where cards go that were given these places: what would stand past the edge of the canvas, to the nearest free ones. */
export function positionsWithinVevavi(cards: readonly Rectangle[], others: () => readonly Rectangle[]): Point[] {
  // One that has no place at all is for others to refuse.
  const isPastEdge = (card: Rectangle) => isFinitePoint(card) && !isWithinVevavi(card);
  if (!cards.some(isPastEdge)) return cards.map(({ x, y }) => ({ x, y }));
  const standing = [...others(), ...cards.filter(isWithinVevavi)];
  const occupied = new RectangleGrid(standing, placementGap);
  return cards.map((card, index) => {
    if (!isPastEdge(card)) return { x: card.x, y: card.y };
    const position = nearestFreePosition(card, card, occupied, placementGap);
    occupied.set(standing.length + index, { ...card, ...position });
    return position;
  });
}

/** What to add to the positions of a pasted fragment. In view, if it fits, and beside what it was copied from. */
export function chooseVevaviFragmentPasteOrigin(input: {
  fragmentBounds: Rectangle;
  /** Only on the canvas that it was copied from. */
  sourceOrigin?: Point;
  occupiedBounds: readonly Rectangle[];
  placement: VevaviPastePlacement;
}): Point {
  const { fragmentBounds: fragment, placement } = input;
  const corner =
    placement.type === 'point'
      ? { x: placement.point.x - fragment.width / 2, y: placement.point.y - fragment.height / 2 }
      : cornerInView(fragment, input.sourceOrigin, input.occupiedBounds, placement.visibleBounds);
  return { x: wholeCoordinate(corner.x - fragment.x), y: wholeCoordinate(corner.y - fragment.y) };
}

function cornerInView(
  fragment: Rectangle,
  sourceOrigin: Point | undefined,
  occupiedBounds: readonly Rectangle[],
  view: Rectangle,
): Point {
  const { width, height } = fragment;
  const margin = Math.max(0, Math.min(widestEdgeMargin, view.width / 10, view.height / 10));
  const xInView = (x: number) => withinSpan(x, width, view.x, view.width, margin);
  const yInView = (y: number) => withinSpan(y, height, view.y, view.height, margin);

  const copied = sourceOrigin && { x: fragment.x + sourceOrigin.x, y: fragment.y + sourceOrigin.y, width, height };
  const source = copied && overlapOf(copied, view) > 0 ? copied : undefined;
  const centre = { x: view.x + (view.width - width) / 2, y: view.y + (view.height - height) / 2 };
  const wanted = source ? { x: source.x + placementGap, y: source.y + placementGap } : centre;
  const preferred = { x: xInView(wanted.x), y: yInView(wanted.y) };

  const offerPlaces = (offer: Offer) => {
    const offerInView = (x: number, y: number) => offer(xInView(x), yInView(y));
    offerInView(preferred.x, preferred.y);
    offerInView(centre.x, centre.y);
    offerRings(preferred, fragment, offerInView);
    if (source) offerBeside(source, fragment, source, offerInView);
    for (const bounds of occupiedBounds) offerBeside(bounds, fragment, preferred, offerInView);
  };
  // Half the gap: where the view is crowded, a fragment may come a little closer than cards do elsewhere.
  const occupied = new RectangleGrid(occupiedBounds, placementGap / 2);
  return besideItsLike(bestPlace(offerPlaces, preferred, fragment, occupied), occupiedBounds);
}

/** Where the view is full, copies must not lie exactly on one another: nobody would see that there is one more. */
function besideItsLike({ x, y }: Point, occupiedBounds: readonly Rectangle[]): Point {
  const corners = new Set(occupiedBounds.map((bounds) => `${Math.round(bounds.x)},${Math.round(bounds.y)}`));
  let shift = 0;
  while (corners.has(`${x + shift},${y + shift}`)) shift += placementGap;
  return { x: x + shift, y: y + shift };
}

/** What does not fit into the span is centred on it. */
function withinSpan(start: number, length: number, spanStart: number, spanLength: number, margin: number): number {
  const first = spanStart + margin;
  const last = spanStart + spanLength - margin - length;
  return first <= last ? clamp(start, first, last) : spanStart + (spanLength - length) / 2;
}

/** Offers the places right, left, below and above of a rectangle, each level with `at` on the other axis. */
function offerBeside(bounds: Rectangle, { width, height }: Size, at: Point, offer: Offer): void {
  offer(bounds.x + bounds.width + placementGap, at.y);
  offer(bounds.x - width - placementGap, at.y);
  offer(at.x, bounds.y + bounds.height + placementGap);
  offer(at.x, bounds.y - height - placementGap);
}
