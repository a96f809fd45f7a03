import type { Point, Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import { isFinitePoint, isWithinVevavi, positionWithinVevavi } from '../domain/vevavi-position.js';
import { bestPlace, type Offer, offerRings, type Reach } from './best-place.js';

/** What cards keep between them. */
export const placementGap = 24;

const widestGap = 240;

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
