import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import { RoomInSight, titleRoom } from '../../../../shared/vevavi/room-in-sight.js';
import { neighboursOf } from './level-neighbours.js';
import { boundsOf, grownBy, overlapOf } from './rectangles.js';
import { usualGap } from './usual-gap.js';
import { placementGap } from './vevavi-fragment-placement.js';
import { grownFrame, leastPadding, roomInGroup } from './vevavi-group-frames.js';
import { type LayoutAxes, layoutAxes } from './vevavi-layout-coordinates.js';

/**
 * The nearest free place for a card in the frame of a group as it is, rather in line with the members. Where there is none, it is
 * beside or below one of them where the frame has to grow least, and reaches no neighbour. Nothing if it would.
 */
export function placeInFrame(
  card: Rectangle,
  frame: Rectangle,
  { members, others }: { members: readonly Rectangle[]; others: readonly Rectangle[] },
): Point | undefined {
  const room = roomInGroup(frame);
  const all = [...members, ...others];
  const taken = new RectangleGrid(all);
  const wayTo = ({ x, y }: Point) => Math.hypot(x - card.x, y - card.y);
  const inLine = [{ x: room.x, y: room.y }, ...placesInLine(members, card)]
    .map((place) => ({ ...place, width: card.width, height: card.height }))
    .filter((place) => place.x >= room.x && place.y >= room.y && taken.isFree(titleRoom(place)))
    .sort((one, other) => wayTo(one) - wayTo(other));
  const free =
    inLine.find((place) => areaOf(boundsOf([room, place])) === areaOf(room)) ??
    new RoomInSight({ visibleBounds: room, zoom: 1 }, all).find([card], { ...card, isByUser: true }, 1);
  if (free) return free;

  const reachesNone = (grown: Rectangle) =>
    others
      .map((other) => grownBy(leastPadding, other))
      .every((near) => overlapOf(near, grown) <= overlapOf(near, frame));
  const growthFor = (place: Rectangle) => areaOf(boundsOf([frame, place]));
  return inLine
    .toSorted((one, other) => growthFor(one) - growthFor(other))
    .find((place) => reachesNone(grownFrame(frame, place)));
}

const areaOf = ({ width, height }: Rectangle) => width * height;

/** The places on each side of the cards, as far from them as they stand from one another. */
function placesInLine(cards: readonly Rectangle[], { width, height }: Rectangle): Point[] {
  const [beside, below] = [gapAcross(cards, layoutAxes.vertical), gapAcross(cards, layoutAxes.horizontal)];
  return cards.flatMap((card) => [
    { x: card.x + card.width + beside, y: card.y },
    { x: card.x - width - beside, y: card.y },
    { x: card.x, y: card.y + card.height + below },
    { x: card.x, y: card.y - height - below },
  ]);
}

function gapAcross(cards: readonly Rectangle[], axes: LayoutAxes): number {
  const { across, breadth } = axes;
  const gaps = neighboursOf(cards, axes).map(([one, other]) => other[across] - one[across] - one[breadth]);
  return usualGap(gaps) ?? placementGap;
}
