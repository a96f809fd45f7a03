import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { liesOn } from '../../../../shared/vevavi/lies-on.js';
import { RectangleGrid } from './rectangle-grid.js';
import { boundsOf, grownBy, overlapOf } from './rectangles.js';
import { placementGap } from './vevavi-fragment-placement.js';
import { type LayoutAxes, layoutAxes, type VevaviCard } from './vevavi-layout-coordinates.js';

/** A card, or a group with all that is in it. */
export interface Standing extends VevaviCard {
  groupId: string | undefined;
  isGroup: boolean;
}

/** What a frame keeps from a card for which it grows. */
const framePadding = 12;

/** Cards lie on a larger picture on purpose, as titles do. */
const isOnPurpose = (card: VevaviCard, other: Standing) => !other.isGroup && liesOn(card, other);

/** Tells what cards cover after they were put in line, or cover more of than before. */
function isInWay(before: readonly VevaviCard[], after: readonly VevaviCard[]): (other: Standing) => boolean {
  const earlier = new Map(before.map((card) => [card.nodeId, card]));
  const grid = new RectangleGrid(after);
  return (other) =>
    grid.numbersAt(other).some((number) => {
      const card = after[number]!;
      return !isOnPurpose(card, other) && overlapOf(card, other) > overlapOf(earlier.get(card.nodeId)!, other);
    });
}

/**
 * Where those go that are in the way of cards that were put in line: as far aside as they must, in the same group. `frames`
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
  let standing = others;
  const isCovered = isInWay(before, after);
  for (const at of others.keys()) {
    if (!isCovered(standing[at]!)) continue;
    const ways = directions.map((direction) => pushed(at, standing, { after, direction }));
    const lengthOf = (way: readonly Standing[]) =>
      way.reduce((sum, { x, y }, number) => sum + Math.abs(x - others[number]!.x) + Math.abs(y - others[number]!.y), 0);
    standing = ways.toSorted((one, next) => lengthOf(one) - lengthOf(next))[0]!;
  }
  return standing.filter(({ x, y }, at) => x !== others[at]!.x || y !== others[at]!.y);
}

interface Direction {
  axes: LayoutAxes;
  isForwards: boolean;
}

const directions: readonly Direction[] = [layoutAxes.horizontal, layoutAxes.vertical].flatMap((axes) => [
  { axes, isForwards: true },
  { axes, isForwards: false },
]);

/** All others after one of them has left its place this way, no farther than it must, and has pushed what it came upon. */
function pushed(
  first: number,
  others: readonly Standing[],
  { after, direction: { axes, isForwards } }: { after: readonly VevaviCard[]; direction: Direction },
): Standing[] {
  const { along, length } = axes;
  const placed = [...others];
  const startOf = (card: Rectangle) => (isForwards ? card[along] : -card[along] - card[length]);
  const put = (at: number, start: number) => {
    const card = placed[at]!;
    placed[at] = { ...card, [along]: isForwards ? Math.ceil(start) : Math.floor(-start - card[length]) };
  };
  const moved = [first];
  // The list grows while it is walked. Nothing ever goes back, so this comes to an end.
  for (const at of moved) {
    const isCovering = (card: VevaviCard) => overlapOf(card, placed[at]!) > 0 && !isOnPurpose(card, placed[at]!);
    for (let card = after.find(isCovering); card; card = after.find(isCovering)) {
      put(at, startOf(card) + card[length] + roomBeside(placed[at]!));
    }
    const [earlier, pusher] = [others[at]!, placed[at]!];
    for (const [number, other] of placed.entries()) {
      if (number === at || overlapOf(pusher, other) <= overlapOf(earlier, others[number]!)) continue;
      const gap = startOf(others[number]!) - startOf(earlier) - earlier[length];
      const start = startOf(pusher) + pusher[length] + Math.min(gap, roomBeside(other));
      if (start <= startOf(other)) continue;
      put(number, start);
      moved.push(number);
    }
  }
  return placed;
}

/** Names of cards stand above them, those of groups inside. */
const roomBeside = ({ isGroup }: Standing) => (isGroup ? 8 : placementGap);
