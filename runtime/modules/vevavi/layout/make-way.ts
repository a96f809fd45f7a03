import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { liesOn } from '../../../../shared/vevavi/lies-on.js';
import { RectangleGrid } from './rectangle-grid.js';
import { boundsOf, grownBy, overlapOf } from './rectangles.js';
import { nearestFreePosition, placementGap } from './vevavi-fragment-placement.js';
import type { VevaviCard } from './vevavi-layout-coordinates.js';

/** A card, or a group with all that is in it. */
export interface Standing extends VevaviCard {
  groupId: string | undefined;
  isGroup: boolean;
}

/** What a frame keeps from a card for which it grows. */
const framePadding = 12;

/**
 * Tells what cards cover after they were put in line, or cover more of than before. On a larger picture they lie on purpose,
 * as titles do.
 */
function isInWay(before: readonly VevaviCard[], after: readonly VevaviCard[]): (other: Standing) => boolean {
  const earlier = new Map(before.map((card) => [card.nodeId, card]));
  const grid = new RectangleGrid(after);
  return (other) =>
    grid.numbersAt(other).some((number) => {
      const card = after[number]!;
      const isOnPurpose = !other.isGroup && liesOn(card, other);
      return !isOnPurpose && overlapOf(card, other) > overlapOf(earlier.get(card.nodeId)!, other);
    });
}

/**
 * Where those go that are in the way of cards that were put in line: to the nearest free place, in the same group. `frames`
 * are the groups inside which cards were, and grow around them.
 */
export function makeWay({
  before,
  after,
  others,
  frames,
}: Record<'before' | 'after' | 'others', readonly Standing[]> & { frames: readonly VevaviCard[] }): VevaviCard[] {
  const framed = new Set(frames.map(({ nodeId }) => nodeId));
  const isInside = ({ groupId = '' }: Standing) => framed.has(groupId);
  const isOutside = (card: Standing) => !isInside(card);
  const inside = outOfWay(others.filter(isInside), before.filter(isInside), after.filter(isInside));
  const grown = frames.map((frame) => {
    const sticksOut = (card: Standing) => card.groupId === frame.nodeId && !isWithin(card, frame);
    const members = [...after, ...inside].filter(sticksOut).map((card) => grownBy(framePadding, card));
    return { ...frame, ...boundsOf([frame, ...members]) };
  });
  const outside = outOfWay(
    others.filter(isOutside),
    [...before.filter(isOutside), ...frames],
    [...after.filter(isOutside), ...grown],
  );
  return [...inside, ...outside];
}

function isWithin(card: Rectangle, frame: Rectangle): boolean {
  const { x, y, width, height } = boundsOf([card, frame]);
  return x === frame.x && y === frame.y && width === frame.width && height === frame.height;
}

function outOfWay(
  others: readonly Standing[],
  before: readonly VevaviCard[],
  after: readonly VevaviCard[],
): Standing[] {
  const isCovered = isInWay(before, after);
  const occupied = new RectangleGrid([...others, ...after], placementGap);
  return others.flatMap((other, number) => {
    if (!isCovered(other)) return [];
    occupied.delete(number);
    const place = { ...other, ...nearestFreePosition(other, other, occupied, placementGap) };
    occupied.set(number, place);
    return place;
  });
}
