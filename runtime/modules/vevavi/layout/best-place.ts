import type { Point, Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import type { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import { wholeCoordinate } from '../domain/vevavi-position.js';
import { overlapOf } from './rectangles.js';

/** Takes the corner of a place that may be chosen. */
export type Offer = (x: number, y: number) => void;

/** How far from the preferred place, on either axis, another can still be better than the best so far. */
export type Reach = () => number;

const ringCount = 24;

/** Squares of places around a point, each a step farther out. */
export function offerRings({ x, y }: Point, { width, height }: Size, offer: Offer, reach: Reach): void {
  const step = Math.max(48, Math.min(180, Math.max(width, height) / 3));
  for (let ring = 1; ring <= ringCount && ring * step <= reach(); ring += 1) {
    const away = ring * step;
    for (let at = -ring; at <= ring; at += 1) {
      offer(x + at * step, y - away);
      offer(x + at * step, y + away);
      offer(x - away, y + at * step);
      offer(x + away, y + at * step);
    }
  }
}

/**
 * The place that covers least of what is occupied, then the nearest to the preferred one, then the highest, then the one
 * farthest left. The order of the offers does not matter, and they may be asked for twice. Those out of reach may be left
 * out.
 */
export function bestPlace(
  offerPlaces: (offer: Offer, reach: Reach) => void,
  preferred: Point,
  { width, height }: Size,
  occupied: RectangleGrid,
): Point {
  const placeAt = (x: number, y: number) => ({ x: wholeCoordinate(x), y: wholeCoordinate(y), width, height });
  const distanceTo = ({ x, y }: Point) => (x - preferred.x) ** 2 + (y - preferred.y) ** 2;

  let best: Rectangle | undefined;
  let leastDistance = Infinity;
  const isNearest = (place: Point) =>
    !best || (distanceTo(place) - leastDistance || place.y - best.y || place.x - best.x) < 0;
  const choose = (place: Rectangle) => {
    best = place;
    leastDistance = distanceTo(place);
  };
  offerPlaces(
    (x, y) => {
      const place = placeAt(x, y);
      // Only a nearer one can be better, which spares looking at nearly all of them.
      if (isNearest(place) && occupied.isFree(place)) choose(place);
    },
    // Places are rounded.
    () => Math.sqrt(leastDistance) + 1,
  );
  if (best) return { x: best.x, y: best.y };

  let leastOverlap = Infinity;
  const rated = new Set<string>();
  offerPlaces(
    (x, y) => {
      const place = placeAt(x, y);
      const key = `${place.x},${place.y}`;
      if (rated.has(key)) return;
      rated.add(key);
      const overlap = occupied.overlapping(place).reduce((sum, bounds) => sum + overlapOf(bounds, place), 0);
      if (overlap > leastOverlap || (overlap === leastOverlap && !isNearest(place))) return;
      choose(place);
      leastOverlap = overlap;
    },
    () => Infinity,
  );
  const { x, y } = best ?? preferred;
  return { x, y };
}
