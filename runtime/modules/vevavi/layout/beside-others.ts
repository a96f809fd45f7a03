import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import { isWithinVevavi } from '../domain/vevavi-position.js';
import { roomForNames } from './even-lines.js';
import { newcomersAmong } from './newcomers-apart.js';
import { boundsOf, grownBy, overlapOf } from './rectangles.js';
import { nearestFreePosition, placementGap } from './vevavi-fragment-placement.js';
import { cornerInGroup } from './vevavi-group-frames.js';
import { layoutAxes, type VevaviCard } from './vevavi-layout-coordinates.js';

export interface AlignedCard extends VevaviCard {
  /** The frame of the group in which the card is aligned. It may grow around the card. */
  frame?: Rectangle;
}

/** A card that stays, or the frame of a group that does. */
export interface StayingCard extends Rectangle {
  isFrame: boolean;
}

/** What cards keep from those that stay, unless they were closer already. */
const leastGap = 8;
/** How far cards go aside together, as a part of the room that they take. */
const farthestAside = 1 / 3;
/** How far a card goes for a place of its own, in its widths and heights. Rather than farther, it stays where it stood. */
const farthestApart = 7;
/** How much of a card may be covered where nothing else helps. */
const smallPart = 1 / 4;

/**
 * Keeps cards that were put in line off those that stay where they are: all go aside together by a little, or else some stay
 * where they stood or begin a new row. What lay beneath a card as its ground is not in its way.
 */
export function besideOthers(
  { before, after }: Record<'before' | 'after', readonly AlignedCard[]>,
  others: readonly StayingCard[],
  inLine: (cards: readonly AlignedCard[]) => readonly AlignedCard[],
): readonly AlignedCard[] {
  const { placed, areApart, crowded } = clearOfOthers(before, after, others);
  if (crowded) {
    // They stay where they were laid, and the others get into line without them.
    const rest = before.filter((card) => !crowded.includes(card));
    return [...besideOthers({ before: rest, after: inLine(rest) }, others, inLine), ...crowded];
  }
  if (!areApart) return placed;
  // Without the cards that have left their row, the others stand in line otherwise.
  const again = clearOfOthers(placed, inLine(placed), others);
  return again.areApart ? placed : again.placed;
}

/**
 * `areApart` tells whether some had to leave their rows for places of their own. `crowded` are those that were laid on others
 * and find no place near by.
 */
function clearOfOthers(
  before: readonly AlignedCard[],
  after: readonly AlignedCard[],
  others: readonly StayingCard[],
): { placed: readonly AlignedCard[]; areApart?: boolean; crowded?: readonly AlignedCard[] } {
  const grid = new RectangleGrid(others);
  const collisionsOf = (card: AlignedCard, at: number) => {
    const earlier = areasOf(before[at]!);
    return areasOf(card).flatMap((area, index) =>
      grid
        .numbersAt(grownBy(leastGap, area))
        .map((number) => others[number]!)
        .filter((other) => !(card.frame && other.isFrame) && isNewlyCovered(other, earlier[index]!, area))
        .map((other) => ({ area, other })),
    );
  };
  const isInWay = (card: AlignedCard, at: number) => collisionsOf(card, at).length > 0;
  if (!after.some(isInWay)) return { placed: after };

  const [aside] = directions
    .flatMap((direction) => shiftedAside(after, direction, collisionsOf) ?? [])
    .sort((one, other) => one.way - other.way);
  if (aside) return { placed: aside.cards };
  // A frame may rather reach over its neighbours than keep its cards from getting into line.
  const isOnlyFrame = (card: AlignedCard, at: number) => collisionsOf(card, at).every(({ area }) => area !== card);
  if (after.every(isOnlyFrame)) return { placed: after };

  const { placed, left } = withSomeLeft(before, after, isInWay);
  let areApart = false;
  const { newcomers } = newcomersAmong(before, (card, other) => overlapOf(card, other) > 0);
  const isNewcomer = (at: number) => newcomers.includes(before[at]!);
  // Newcomers first. Else the last one is that for which the others were to make room.
  const inTurn = left.toReversed().sort((one, other) => Number(isNewcomer(other)) - Number(isNewcomer(one)));
  for (const at of inTurn) {
    const card = placed[at]!;
    const rest = placed.filter((other) => other !== card);
    if (standsWell(card, rest)) continue;
    const place = placesApart(card, rest, others).find((place) => !isInWay(place, at));
    if (place) {
      placed[at] = place;
      areApart = true;
      continue;
    }
    const isCovering = rest.some((other) => overlapOf(card, other) > 0);
    if (!isCovering) continue;
    if (after.every((each, number) => collisionsOf(each, number).every(isSmall))) return { placed: after };
    if (newcomers.length > 0) return { placed, crowded: newcomers };
  }
  return { placed, areApart };
}

/** Whether a card that was left where it stood is in its frame, and none lies on it or on its name. */
function standsWell(card: AlignedCard, rest: readonly AlignedCard[]): boolean {
  const withName = { ...card, y: card.y - placementGap, height: card.height + placementGap };
  const isInFrame = !card.frame || overlapOf(card, card.frame) === areaOf(card);
  return isInFrame && !rest.some((other) => overlapOf(withName, other) > 0);
}

/** Free ground close by, among the other aligned cards, or else a new row below them, or the end of the first one. */
function placesApart(
  card: AlignedCard,
  rest: readonly AlignedCard[],
  others: readonly StayingCard[],
): readonly AlignedCard[] {
  const block = boundsOf(rest);
  const occupied = new RectangleGrid([...others, ...rest], placementGap);
  const near = nearestFreePosition(card, card, occupied, placementGap);
  const isAmongThem = boundsOf([block, { ...card, ...near }]).height === block.height && near.x >= block.x;
  const isNear = isAmongThem && Math.abs(near.x - card.x) <= 1.5 * card.width;
  const below = { x: block.x, y: block.y + block.height + roomForNames };
  const behind = { x: block.x + block.width + placementGap, y: block.y };
  const sizesAway = ({ x, y }: Point) => Math.abs(x - card.x) / card.width + Math.abs(y - card.y) / card.height;
  return (isNear ? [near, below, behind] : [below, behind])
    .filter((place) => sizesAway(place) <= farthestApart)
    .map((place) => ({ ...card, ...place }));
}

const areaOf = ({ width, height }: Rectangle) => width * height;

/** What a card covers, also with the frame that grows around it. */
const areasOf = (card: AlignedCard): Rectangle[] => (card.frame ? [card, boundsOf([card.frame, card])] : [card]);

/** Whether more of it is covered, or it was not even near. */
function isNewlyCovered(other: Rectangle, before: Rectangle, after: Rectangle): boolean {
  const earlier = overlapOf(before, other);
  const isGround = areaOf(other) > areaOf(before) && 2 * earlier > areaOf(before);
  const wasNear = overlapOf(grownBy(leastGap, before), other) > 0;
  return !isGround && (overlapOf(after, other) > earlier || !wasNear);
}

interface Collision {
  area: Rectangle;
  other: Rectangle;
}

const isSmall = ({ area, other }: Collision) =>
  overlapOf(area, other) <= smallPart * Math.min(areaOf(area), areaOf(other));

const directions = [layoutAxes.horizontal, layoutAxes.vertical].flatMap((axes) => [
  { axes, isForwards: true },
  { axes, isForwards: false },
]);

/** What may be taken of the room between the name of a group and those of its cards. */
const roomAboveName = 12;

/** Whether the frame of its group grows for the card to the right and downwards, if at all, and its name stays free. */
const keepsCorner = ({ x, y, frame }: AlignedCard) =>
  !frame || (x >= frame.x && y >= cornerInGroup(frame).y - roomAboveName);

/** All cards as far aside as they must, if that is not far. */
function shiftedAside(
  cards: readonly AlignedCard[],
  { axes: { along, length }, isForwards }: (typeof directions)[number],
  collisionsOf: (card: AlignedCard, at: number) => readonly Collision[],
): { cards: AlignedCard[]; way: number } | undefined {
  const farthest = boundsOf(cards)[length] * farthestAside;
  const endOf = (card: Rectangle) => card[along] + card[length];
  const wayOff = ({ area, other }: Collision) =>
    Math.ceil(leastGap + (isForwards ? endOf(other) - area[along] : endOf(area) - other[along]));
  let way = 0;
  while (way <= farthest) {
    const placed = cards.map((card) => ({ ...card, [along]: card[along] + (isForwards ? way : -way) }));
    const collisions = placed.flatMap(collisionsOf);
    if (collisions.length === 0)
      return placed.every(keepsCorner) && placed.every(isWithinVevavi) ? { cards: placed, way } : undefined;
    way += Math.max(...collisions.map(wayOff));
  }
  return undefined;
}

/** Leaves cards where they stood that would be in the way, and then those that would come upon these. */
function withSomeLeft(
  before: readonly AlignedCard[],
  after: readonly AlignedCard[],
  isInWay: (card: AlignedCard, at: number) => boolean,
): { placed: AlignedCard[]; left: number[] } {
  const placed = [...after];
  const left = after.flatMap((card, at) => (isInWay(card, at) ? at : []));
  // The list grows while it is walked.
  for (const at of left) {
    const stays = before[at]!;
    placed[at] = stays;
    for (const [number, card] of after.entries()) {
      const isCovering = overlapOf(card, stays) > overlapOf(before[number]!, stays);
      if (isCovering && !left.includes(number)) left.push(number);
    }
  }
  return { placed, left };
}
