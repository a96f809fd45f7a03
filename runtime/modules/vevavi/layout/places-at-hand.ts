import type { Point, Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import { liesInFrame } from '../../../../shared/vevavi/lies-in-frame.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import { captionRoom, RoomInSight, titleRoom } from '../../../../shared/vevavi/room-in-sight.js';
import {
  arrivalRowLength,
  importedAssetNodePositions,
  type VevaviAssetSize,
} from '../../../../shared/vevavi/vevavi-node-geometry.js';
import { boundsOf, commonOf, middleOf, movedTo, overlapOf } from './rectangles.js';

/** Cards that come together, in one of the ways in which they can lie around the hand. */
export type Arrangement = readonly Rectangle[];

/** How many cards may lie on others where the hand lets them go. More would bury those. */
const few = 3;

/** The usual rows, and shorter and longer ones, the most similar first. Only a few lie in a single row or column. */
export function assetArrangements(assets: readonly VevaviAssetSize[], hand: Point = { x: 0, y: 0 }): Arrangement[] {
  const { length: count } = assets;
  const usual = Math.min(count, arrivalRowLength(count));
  const evenRows = assets.map((_, index) => Math.ceil(count / (index + 1)));
  const unlikeness = (rowLength: number) => Math.abs(Math.log(rowLength / usual));
  const isBlock = (rowLength: number) => count <= few || (rowLength >= usual / 2 && rowLength <= usual * 1.5);
  return [...new Set([usual, ...evenRows])]
    .filter(isBlock)
    .sort((one, other) => unlikeness(one) - unlikeness(other))
    .map((rowLength) => importedAssetNodePositions(assets, hand, 'center', rowLength));
}

/** How the user puts cards on the canvas. */
export interface PutByHand {
  /** The middle of the cards unless it is given. */
  hand?: Point;
  isGroup?: boolean;
  /** Given for a card at the end of a line from these. */
  sourceNodeIds?: readonly string[];
}

export interface AroundHand {
  /** All that can be seen, but for the frames of open groups. */
  taken: readonly Rectangle[];
  /** Where the user sees cards, if anybody knows. */
  view?: Rectangle;
  /** The frame of the open group that takes in what is put there. Cards may stick out of it. */
  group?: Rectangle;
  /** The part of the frame in which the cards are to lie wholly. */
  inside?: Rectangle;
  /** The frames of groups beside the hand, which take in nothing. */
  besideGroups?: readonly Rectangle[];
}

/** What to add to the places of copied cards, and the hand if it has put them there. */
export interface PlaceOfCopies extends Point {
  hand?: Point;
}

/** Copies that lie to one another as their originals do. */
export interface PastedCards {
  /** Where they lie there, and how large they are drawn. */
  cards: Arrangement;
  /** What was copied, as far as it is on this canvas. */
  originalIds: readonly string[];
  hand?: Point;
  isGroup: boolean;
  /** Set when they are for a message, and cover nothing. */
  isForMessage?: boolean;
}

/** Only texts are lower than this. */
const lowCard = 80;
/** Each arrangement that is less usual has to bring the cards this much nearer to the hand. */
const worthAnother = 48;
/** Less of a card cannot be told from its neighbours. */
const leastSeen = 0.2;

/** Whether this common area with another card leaves too little of that. */
export const isHidden = (common: number, { width, height }: Size) => common > (1 - leastSeen) * width * height;

/**
 * Where cards lie that the user puts on the canvas: where the hand lets them go. They give way to free room by no more than
 * half of their size, or else lie on top. There they hide no card wholly where so small a step avoids it. Many lie on no other
 * card, and rather go on beyond the view.
 */
export function placesAtHand(arrangements: readonly Arrangement[], around: AroundHand): Rectangle[] {
  return freeAtHand(arrangements, around) ?? onTopAtHand(arrangements, around);
}

function freeAtHand(arrangements: readonly Arrangement[], around: AroundHand): Rectangle[] | undefined {
  const others = new RectangleGrid(around.taken);
  const groups = new RectangleGrid(around.besideGroups);
  const limits = limitsFor(arrangements, around);
  const coversNothing = (card: Rectangle) => others.isFree(card) && groups.isFree(card);
  // A line of text has no title above it.
  const hasTitle = (card: Rectangle) =>
    (card.height < lowCard ? others.isFree(card) : others.isFree(captionRoom(card))) && groups.isFree(card);
  const isRoomy = (card: Rectangle) => others.isFree(titleRoom(card)) && groups.isFree(card);
  const near = (reach: Reach, isRight: (card: Rectangle) => boolean) =>
    nearest(arrangements, { ...limits, reach, isRight });
  if (arrangements.length > 1) return near(half, isRoomy);
  // What can lie in one way only is put there on purpose, close as it may be to others beside it.
  const exactly = near(none, hasTitle);
  if (exactly) return exactly;
  const roomy = near(half, isRoomy);
  const isClose = roomy && wayBetween(roomy, arrangements[0]!) <= closeToHand;
  return isClose ? roomy : (near(aLittle, hasTitle) ?? near(aLittle, coversNothing) ?? roomy);
}

const wayBetween = (one: Arrangement, other: Arrangement) =>
  Math.hypot(one[0]!.x - other[0]!.x, one[0]!.y - other[0]!.y);

/** Free room at the hand and beside the tool bars. But a few cards rather reach under a bar than go far from the hand for that. */
export function freeBesideBars(
  arrangements: readonly Arrangement[],
  around: AroundHand,
  bars: readonly Rectangle[],
): Rectangle[] | undefined {
  const free = freeAtHand(arrangements, around);
  const besideBars = freeAtHand(arrangements, { ...around, taken: [...around.taken, ...bars] });
  if (!free || !besideBars || areMany(arrangements)) return besideBars ?? free;
  return wayBetween(free, besideBars) > farFromHand ? free : besideBars;
}

/** Whoever looks at the hand does not find cards there that lie farther away. */
const farFromHand = 72;
/** Cards give way no farther than this to keep clear of titles, if they can lie closer without. */
const closeToHand = 48;

/** The nearest place where a card covers nothing, no farther than half of its size, and clear of titles if that can be. */
export function freeBeside(card: Rectangle, around: AroundHand): Point | undefined {
  const others = new RectangleGrid(around.taken);
  const near = (isRight: (card: Rectangle) => boolean) =>
    nearest([[card]], { area: around.inside, group: around.group, reach: half, isRight })?.[0];
  return (
    near((place) => others.isFree(titleRoom(place))) ??
    near((place) => others.isFree(captionRoom(place))) ??
    near((place) => others.isFree(place))
  );
}

/** Where there is no free room at the hand. */
export function onTopAtHand(arrangements: readonly Arrangement[], around: AroundHand): Rectangle[] {
  if (areMany(arrangements)) return beyondView(arrangements[0]!, around);
  const others = new RectangleGrid(around.taken);
  const hidesNone = (card: Rectangle) =>
    others.overlapping(card).every((other) => !isHidden(overlapOf(other, card), other));
  const hand = { ...middleOf(boundsOf(arrangements[0]!)), width: 1, height: 1 };
  /** Labels lie beside one another on the same photo, but on no other one. */
  const isClearButForGround = (card: Rectangle) =>
    others
      .overlapping(titleRoom(card))
      .every((other) => overlapOf(other, hand) > 0 && other.width * other.height > card.width * card.height);
  const groups = new RectangleGrid(around.besideGroups);
  const limits = limitsFor(arrangements, around);
  const { width, height } = boundsOf(arrangements[0]!);
  const beyond = Math.min(width, height) / 3;
  const partlySeen = [[0, beyond] as const, [beyond, 0] as const, [beyond, beyond] as const].map(([across, down]) => ({
    ...limits,
    area: limits.area && around.view && grownAlong(around.view, across, down),
  }));
  const onTop = (isBeside: (card: Rectangle) => boolean, within = limits) => {
    const near = (reach: Reach, isRight: (card: Rectangle) => boolean) =>
      nearest(arrangements, { ...within, reach, isRight: (card) => isBeside(card) && isRight(card) });
    return (
      near(none, hidesNone) ??
      near(besideLowCards, isClearButForGround) ??
      afterCopies(arrangements[0]!, others, { ...within, isRight: isBeside }) ??
      near(half, hidesNone) ??
      near(half, any)
    );
  };
  const isBesideGroups = (card: Rectangle) => groups.isFree(card);
  // Rather a little beyond one side of the view than upon a group to which they do not belong.
  for (const within of [limits, ...partlySeen]) {
    const cards = onTop(isBesideGroups, within);
    if (cards) return cards;
  }
  return onTop(any)!;
}

const any = () => true;

export const areMany = ([cards]: readonly Arrangement[]) => cards!.length > few;

/** Files can lie in several ways. Copies keep the way in which their originals lie. */
const areFiles = (arrangements: readonly Arrangement[]) => arrangements.length > 1;

/**
 * The nearest free room for a block that has none in sight. It begins there, or in the group under the hand, and goes on to the
 * right and down beyond that. Where all of it is full, it comes as close as it can.
 */
export function beyondView(cards: Arrangement, { taken, view, group, besideGroups = [] }: AroundHand): Rectangle[] {
  const block = boundsOf(cards);
  const [first = block] = cards;
  const start = group && view ? commonOf(group, view) : (group ?? view ?? block);
  for (let farther = 0; ; farther = 2 * farther + 1) {
    const { x, y, width, height } = grownAlong(start, farther * block.width, farther * block.height);
    const visibleBounds = {
      x,
      y,
      width: width + block.width - first.width,
      height: height + block.height - first.height,
    };
    const room = new RoomInSight({ visibleBounds, zoom: 1 }, [...taken, ...besideGroups]);
    const place = room.find([nearestWithin(start, block)], { ...block, isByUser: true });
    if (place) return movedTo(place, cards);
  }
}

/**
 * The next place for a few cards that are put where the hand has put as large ones before, while those lie there. Labels find
 * places below one another instead.
 */
export function afterLast(last: Arrangement, around: AroundHand): Rectangle[] | undefined {
  if (areMany([last]) || last.every(({ height }) => height < lowCard)) return undefined;
  const groups = new RectangleGrid(around.besideGroups);
  const isRight = (card: Rectangle) => groups.isFree(card);
  return afterCopies(last, new RectangleGrid(around.taken), { ...limitsFor([last], around), isRight });
}

/** How far a further copy lies from the last one, to the side and down: their titles can all be read. */
const copyStep = 24;

/** What is put again where the same lies goes on from the last of it by even steps: down to the right, while there is room. */
function afterCopies(
  cards: Arrangement,
  others: RectangleGrid,
  { area, group, isRight }: Limits & { isRight(card: Rectangle): boolean },
): Rectangle[] | undefined {
  const isCopy = (card: Rectangle) => (other: Rectangle) =>
    Math.hypot(other.width - card.width, other.height - card.height) < 2 &&
    Math.hypot(other.x - card.x, other.y - card.y) < copyStep / 2;
  const liesOnCopy = (card: Rectangle) => others.overlapping(card).some(isCopy(card));
  const block = boundsOf(cards);
  const start = area ? nearestWithin(area, block) : block;
  if (!movedTo(start, cards).some(liesOnCopy)) return undefined;
  for (const [right, down] of diagonals) {
    for (let count = 1; ; count += 1) {
      const place = { x: start.x + count * right * copyStep, y: start.y + count * down * copyStep };
      const isIn = !area || isSamePoint(place, nearestWithin(area, { ...block, ...place }));
      if (!isIn || (group && !liesInFrame({ ...block, ...place }, group))) break;
      const moved = movedTo(place, cards);
      if (moved.some(liesOnCopy)) continue;
      if (moved.every(isRight)) return moved;
      break;
    }
  }
  return undefined;
}

const diagonals = [
  [1, 1],
  [-1, 1],
  [1, -1],
  [-1, -1],
] as const;

const isSamePoint = (one: Point, other: Point) => one.x === other.x && one.y === other.y;

interface Limits {
  area?: Rectangle;
  group?: Rectangle;
}

/**
 * One card lies at the hand in its group, even where that ends beyond the view. Several have to be seen, but those that can
 * lie in one way only may leave the view by a third: they are put there on purpose.
 */
function limitsFor(arrangements: readonly Arrangement[], { view, group, inside }: AroundHand): Limits {
  if (inside) return { area: view && arrangements[0]!.length > 1 ? commonOf(inside, view) : inside, group };
  const areManyFiles = areMany(arrangements) && areFiles(arrangements);
  const isLarger = view && !areManyFiles && !arrangements.some((cards) => fitsInto(view, boundsOf(cards)));
  const isOneInGroup = group && arrangements[0]!.length === 1;
  if (!view || isLarger || isOneInGroup) return { group };
  const { width, height } = boundsOf(arrangements[0]!);
  return { area: arrangements.length === 1 ? grownAlong(view, width / 3, height / 3) : view, group };
}

/** How far cards of this length may move to each side. */
type Reach = (length: number) => number;
const none: Reach = () => 0;
const half: Reach = (length) => length / 2;
const aLittle: Reach = (length) => Math.min(closeToHand, length / 2);
/** Half of a title is too little to come beside another one, or below several that were put in the same place. */
const besideLowCards: Reach = (length) => (length < lowCard ? 4 * length : length / 2);

export const fitsInto = (area: Rectangle, { width, height }: Size) => width <= area.width && height <= area.height;

/** Steps in parts of the reach, the shortest first, and of those as short the one down or to the right. */
const steps = Array.from({ length: 17 * 17 }, (_, at) => ({
  x: 1 - (at % 17) / 8,
  y: 1 - Math.floor(at / 17) / 8,
})).sort((one, other) => Math.hypot(one.x, one.y) - Math.hypot(other.x, other.y));

function nearest(
  arrangements: readonly Arrangement[],
  { area, group, reach, isRight }: Limits & { reach: Reach; isRight: (card: Rectangle) => boolean },
): Rectangle[] | undefined {
  let best: Rectangle[] | undefined;
  let least = Infinity;
  for (const [unlikeness, cards] of arrangements.entries()) {
    const block = boundsOf(cards);
    if (area && !fitsInto(area, block)) continue;
    const within = (place: Point) => (area ? nearestWithin(area, { ...block, ...place }) : place);
    const start = within(block);
    const [reachX, reachY] = [reach(block.width), reach(block.height)];
    for (const step of reachX > 0 ? steps : [{ x: 0, y: 0 }]) {
      const place = within({ x: start.x + step.x * reachX, y: start.y + step.y * reachY });
      const way = Math.hypot(place.x - block.x, place.y - block.y) + unlikeness * worthAnother;
      if (way >= least) continue;
      // They give way only within their group.
      const isMoved = step.x !== 0 || step.y !== 0;
      if (group && isMoved && !liesInFrame({ ...block, ...place }, group)) continue;
      const moved = (card: Rectangle) => ({ ...card, x: card.x - block.x + place.x, y: card.y - block.y + place.y });
      if (!cards.every((card) => isRight(moved(card)))) continue;
      best = cards.map(moved);
      least = way;
    }
  }
  return best;
}

export const grownAlong = ({ x, y, width, height }: Rectangle, across: number, down: number): Rectangle => ({
  x: x - across,
  y: y - down,
  width: width + 2 * across,
  height: height + 2 * down,
});

function nearestWithin(area: Rectangle, { x, y, width, height }: Rectangle): Point {
  return {
    x: Math.max(area.x, Math.min(x, area.x + area.width - width)),
    y: Math.max(area.y, Math.min(y, area.y + area.height - height)),
  };
}
