import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import { type AroundHand, type Arrangement, freeBesideBars } from './places-at-hand.js';
import { boundsOf, grownBy, overlapOf } from './rectangles.js';
import { roomInGroup } from './vevavi-group-frames.js';

/** Free places right at the hand for cards that lie wholly in the frame of the group there. */
export function placesInGroup(
  arrangements: readonly Arrangement[],
  { around, bars, hand }: { around: AroundHand; bars: readonly Rectangle[]; hand: Point },
): Rectangle[] | undefined {
  if (!around.group) return undefined;
  const there = freeBesideBars(arrangements, { ...around, inside: roomInGroup(around.group) }, bars);
  return there && isAtHand(hand, there) ? there : undefined;
}

/** Whether the cards lie there, or right below the name of the group on which the hand is. */
function isAtHand(hand: Point, cards: Arrangement): boolean {
  return overlapOf({ ...hand, width: 1, height: 1 }, grownBy(nameOfGroup, boundsOf(cards))) > 0;
}

const nameOfGroup = 44;
