import type { Point, Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import { RoomInSight } from '../../../../shared/vevavi/room-in-sight.js';
import { firstPlace } from '../domain/vevavi-position.js';
import type { CanvasInSight } from './canvas-in-sight.js';
import { closeParts } from './close-parts.js';
import { boundsOf, grownBy, overlapOf } from './rectangles.js';
import { groupBounds } from './vevavi-group-frames.js';

/** Neither people nor quick align take two boards for one that are so far apart. */
const boardGap = 112;
/** What any new card keeps from others anyway. */
const usualGap = 24;

/**
 * Where cards go that an agent makes at once: clear of all that was there before, and where the user sees them. Those that need
 * more room than that has begin in sight, and go on to the right and below.
 */
export function placeForBoard(canvas: CanvasInSight, board: Size): Point {
  const { view, zoom } = canvas;
  const cards = canvas.cards.map(({ id: nodeId, ...card }) => ({ ...card, nodeId }));
  const groups = canvas.groups.map(groupBounds);
  const parts = [...closeParts(cards).map(boundsOf), ...groups];
  if (parts.length === 0 && !view) return firstPlace;
  const { x, y, width } = boundsOf(parts);
  const behindAll = { x: x + width + boardGap, y };
  if (!view) return behindAll;

  const sides = parts.filter((part) => canvas.sees(part)).flatMap((part) => sidesInSight(part, view));
  const seenOf = (place: Point) => overlapOf({ ...board, ...place }, view);
  const places =
    sides.length > 0
      ? sides.sort((one, other) => seenOf(other) - seenOf(one) || wayFrom(view, one) - wayFrom(view, other))
      : [parts.length > 0 ? beginOf(view) : firstPlace];
  const takenBy = (others: readonly Rectangle[]) => [
    ...others.map((other) => grownBy(boardGap - usualGap, other)),
    ...canvas.taken(),
  ];
  const taken = new RectangleGrid(takenBy(parts), usualGap);
  const free = places.find((place) => taken.isFree({ ...board, ...place }));
  if (free && seenOf(free) === board.width * board.height) return free;

  const find = (visibleBounds: Rectangle, others: readonly Rectangle[], wished = places) =>
    new RoomInSight({ visibleBounds, zoom }, takenBy(others)).find(wished, board);
  const whole = find(view, parts) ?? find(view, [...cards, ...groups]);
  if (whole) return whole;
  const beyond = { ...view, width: 2 * view.width + board.width, height: 2 * view.height + board.height };
  const isSeen = (place: Point) => seenOf(place) > 0;
  const seen = places.filter(isSeen);
  const close = seen.length > 0 && !(free && isSeen(free)) ? find(beyond, parts, seen) : undefined;
  return (close && isSeen(close) ? close : free) ?? find(beyond, parts) ?? behindAll;
}

const beginOf = ({ x, y }: Rectangle): Point => ({ x: Math.ceil(x), y: Math.ceil(y) });

/** How far the place is to the right of the view, or below. */
const wayFrom = ({ x, y, width, height }: Rectangle, place: Point): number =>
  Math.hypot(Math.max(0, place.x - x - width), Math.max(0, place.y - y - height));

/** The places to the right and below, which begin where the user sees them. */
function sidesInSight({ x, y, width, height }: Rectangle, view: Rectangle): Point[] {
  const begin = beginOf(view);
  const inSight = (place: Point) => ({ x: Math.max(begin.x, place.x), y: Math.max(begin.y, place.y) });
  return [inSight({ x: x + width + boardGap, y }), inSight({ x, y: y + height + boardGap })];
}
