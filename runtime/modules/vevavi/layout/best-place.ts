import type { Point, Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import { wholeCoordinate } from '../domain/vevavi-position.js';
import type { RectangleGrid } from './rectangle-grid.js';
import { overlapOf } from './rectangles.js';

/** Takes the corner of a place that may be chosen. */
export type Offer = (x: number, y: number) => void;

const ringCount = 24;

/** Squares of places around a point, each a step farther out. */
export function offerRings({ x, y }: Point, { width, height }: Size, offer: Offer): void {
  const step = Math.max(48, Math.min(180, Math.max(width, height) / 3));
  for (let ring = 1; ring <= ringCount; ring += 1) {
    const reach = ring * step;
    for (let at = -ring; at <= ring; at += 1) {
      offer(x + at * step, y - reach);
      offer(x + at * step, y + reach);
      offer(x - reach, y + at * step);
      offer(x + reach, y + at * step);
    }
  }
}

/**
 * The place that covers least of what is occupied, then the nearest to the preferred one, then the highest, then the one
 * farthest left. The order of the offers does not matter, and they may be asked for twice.
 */
export function bestPlace(
  offerPlaces: (offer: Offer) => void,
  preferred: Point,
  { width, height }: Size,
  occupied: RectangleGrid,
): Point {
  const distance = ({ x, y }: Point) => (x - preferred.x) ** 2 + (y - preferred.y) ** 2;
  const isNearer = (one: Point, other: Point) =>
    (distance(one) - distance(other) || one.y - other.y || one.x - other.x) < 0;
  const placeAt = (x: number, y: number) => ({ x: wholeCoordinate(x), y: wholeCoordinate(y), width, height });

  let best: Rectangle | undefined;
  offerPlaces((x, y) => {
    const place = placeAt(x, y);
    // Only a nearer one can be better, which spares looking at nearly all of them.
    if ((!best || isNearer(place, best)) && occupied.isFree(place)) best = place;
  });
  if (best) return { x: best.x, y: best.y };

  let leastOverlap = Infinity;
  const rated = new Set<string>();
  offerPlaces((x, y) => {
    const place = placeAt(x, y);
    const key = `${place.x},${place.y}`;
    if (rated.has(key)) return;
    rated.add(key);
    const overlap = occupied.overlapping(place).reduce((sum, bounds) => sum + overlapOf(bounds, place), 0);
    if (overlap > leastOverlap || (best && overlap === leastOverlap && !isNearer(place, best))) return;
    best = place;
    leastOverlap = overlap;
  });
  const { x, y } = best ?? preferred;
  return { x, y };
}
