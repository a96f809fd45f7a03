import type { Point, Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import type { CanvasInSight } from './canvas-in-sight.js';
import { type AroundHand, type Arrangement, freeBesideBars } from './places-at-hand.js';
import { boundsOf, grownBy, middleOf, overlapOf } from './rectangles.js';
import { roomInGroup } from './vevavi-group-frames.js';

/**
 * Free places for cards wholly in the frame of the group under the hand. What the user drops lies right there. A new card comes
 * wherever the group has room, or else where its frame can grow around it.
 */
export function placesInGroup(
  canvas: CanvasInSight,
  arrangements: readonly Arrangement[],
  {
    around,
    bars,
    hand,
    isMadeThere,
  }: { around: AroundHand; bars: readonly Rectangle[]; hand: Point; isMadeThere: boolean },
): Rectangle[] | undefined {
  const { group, taken, besideGroups = [] } = around;
  if (!group) return undefined;
  const there = freeBesideBars(arrangements, { ...around, inside: roomInGroup(group) }, bars);
  if (there && isAtHand(hand, there)) return there;
  if (!isMadeThere) return undefined;
  const [cards] = arrangements;
  const others = [...taken, ...besideGroups];
  const wayTo = (places: Arrangement) => {
    const { x, y } = middleOf(boundsOf(places));
    return Math.hypot(x - hand.x, y - hand.y);
  };
  for (const frames of [[group], enlargedFor(boundsOf(cards!), group, others)]) {
    const found = frames.flatMap((frame) => {
      const places = canvas.roomWithin(roomInGroup(frame), cards!, others);
      return places ? [places] : [];
    });
    const [nearest] = found.sort((one, other) => wayTo(one) - wayTo(other));
    if (nearest) return nearest;
  }
  return undefined;
}

/** Whether the cards lie there, or right below the name of the group on which the hand is. */
function isAtHand(hand: Point, cards: Arrangement): boolean {
  return overlapOf({ ...hand, width: 1, height: 1 }, grownBy(nameOfGroup, boundsOf(cards))) > 0;
}

const nameOfGroup = 44;
/** Enough for the titles of cards, and for what they keep from one another. */
const gap = 48;

/** The frame with room for one more card below or beside the others, where it comes over nothing that lies outside. */
function enlargedFor({ width, height }: Size, frame: Rectangle, others: readonly Rectangle[]): Rectangle[] {
  const enlarged = [
    { ...frame, height: frame.height + height + gap },
    { ...frame, width: frame.width + width + gap },
  ];
  return enlarged.filter((larger) =>
    others.every((other) => overlapOf(other, larger) === 0 || overlapOf(other, frame) > 0),
  );
}
