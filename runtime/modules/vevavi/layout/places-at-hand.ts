import type { Point, Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import { titleRoom } from '../../../../shared/vevavi/room-in-sight.js';
import {
  arrivalRowLength,
  importedAssetNodePositions,
  type VevaviAssetSize,
} from '../../../../shared/vevavi/vevavi-node-geometry.js';
import { RectangleGrid } from './rectangle-grid.js';
import { boundsOf, commonOf, overlapOf } from './rectangles.js';

/** Cards that come together, in one of the ways in which they can lie around the hand. */
export type Arrangement = readonly Rectangle[];

/** The usual rows, and all shorter and longer ones, the most similar first. */
export function assetArrangements(assets: readonly VevaviAssetSize[], hand: Point = { x: 0, y: 0 }): Arrangement[] {
  const { length: count } = assets;
  const usual = Math.min(count, arrivalRowLength(count));
  const evenRows = assets.map((_, index) => Math.ceil(count / (index + 1)));
  const unlikeness = (rowLength: number) => Math.abs(Math.log(rowLength / usual));
  return [...new Set([usual, ...evenRows])]
    .sort((one, other) => unlikeness(one) - unlikeness(other))
    .map((rowLength) => importedAssetNodePositions(assets, hand, 'center', rowLength));
}

export interface AroundHand {
  /** All that can be seen, but for the frame of the group under the hand. */
  taken: readonly Rectangle[];
  /** Where the user sees cards, if anybody knows. */
  view?: Rectangle;
  /** The room in the open group that takes in what is put there. */
  room?: Rectangle;
}

/** Copies that come as one block. */
export interface PastedCards extends Size {
  /** What was copied, as far as it is on this canvas. */
  originalIds: readonly string[];
  hand?: Point;
  isGroup: boolean;
  /** Set when they are for a message, and cover nothing. */
  isForMessage?: boolean;
}

/** An arrangement that is less usual has to bring the cards this much nearer to the hand. */
const worthAnother = 48;
/** Less of a card cannot be told from its neighbours. */
const leastSeen = 0.2;

/** Whether this common area with another card leaves too little of that. */
export const isHidden = (common: number, { width, height }: Size) => common > (1 - leastSeen) * width * height;

/**
 * Where cards lie that the user puts on the canvas: where the hand lets them go. They give way to free room by no more than
 * half of their size, or else lie on top. There they hide no card wholly where so small a step avoids it.
 */
export function placesAtHand(arrangements: readonly Arrangement[], around: AroundHand): Rectangle[] {
  return freeAtHand(arrangements, around) ?? onTopAtHand(arrangements, around);
}

export function freeAtHand(arrangements: readonly Arrangement[], around: AroundHand): Rectangle[] | undefined {
  const others = new RectangleGrid(around.taken);
  const isRight = (card: Rectangle) => others.isFree(titleRoom(card));
  return nearest(arrangements, { area: areaFor(arrangements, around), reach: half, isRight });
}

export function onTopAtHand(arrangements: readonly Arrangement[], around: AroundHand): Rectangle[] {
  const others = new RectangleGrid(around.taken);
  const hidesNone = (card: Rectangle) =>
    others.overlapping(card).every((other) => !isHidden(overlapOf(other, card), other));
  const isClearOfSmaller = (card: Rectangle) =>
    others.overlapping(titleRoom(card)).every((other) => other.width * other.height > card.width * card.height);
  const area = areaFor(arrangements, around);
  const near = (reach: Reach, isRight: (card: Rectangle) => boolean) => nearest(arrangements, { area, reach, isRight });
  return (
    near(none, hidesNone) ?? near(besideLowCards, isClearOfSmaller) ?? near(half, hidesNone) ?? near(none, () => true)!
  );
}

/** One card lies at the hand in its group, even where that ends beyond the view. Several have to be seen. */
function areaFor(arrangements: readonly Arrangement[], { view, room }: AroundHand): Rectangle | undefined {
  const isOne = arrangements[0]!.length === 1;
  const areas = [room && view && !isOne ? commonOf(room, view) : room, view];
  return areas.find((area) => area && arrangements.some((cards) => fitsInto(area, boundsOf(cards))));
}

/** How far cards of this length may move to each side. */
type Reach = (length: number) => number;
const none: Reach = () => 0;
const half: Reach = (length) => length / 2;
/** Half of a title is too little to come beside another one, or below several that were put in the same place. */
const besideLowCards: Reach = (length) => (length < 80 ? 4 * length : length / 2);

export const fitsInto = (area: Rectangle, { width, height }: Size) => width <= area.width && height <= area.height;

/** Steps in parts of the reach, the shortest first. */
const steps = Array.from({ length: 17 * 17 }, (_, at) => ({
  x: (at % 17) / 8 - 1,
  y: Math.floor(at / 17) / 8 - 1,
})).sort((one, other) => Math.hypot(one.x, one.y) - Math.hypot(other.x, other.y));

function nearest(
  arrangements: readonly Arrangement[],
  { area, reach, isRight }: { area?: Rectangle; reach: Reach; isRight: (card: Rectangle) => boolean },
): Rectangle[] | undefined {
  let best: Rectangle[] | undefined;
  let least = Infinity;
  for (const cards of arrangements) {
    const block = boundsOf(cards);
    if (area && !fitsInto(area, block)) continue;
    const within = (place: Point) => (area ? nearestWithin(area, { ...block, ...place }) : place);
    const start = within(block);
    const [reachX, reachY] = [reach(block.width), reach(block.height)];
    for (const step of reachX > 0 ? steps : [{ x: 0, y: 0 }]) {
      const place = within({ x: start.x + step.x * reachX, y: start.y + step.y * reachY });
      const way = Math.hypot(place.x - block.x, place.y - block.y) + (cards === arrangements[0] ? 0 : worthAnother);
      if (way >= least) continue;
      const moved = (card: Rectangle) => ({ ...card, x: card.x - block.x + place.x, y: card.y - block.y + place.y });
      if (!cards.every((card) => isRight(moved(card)))) continue;
      best = cards.map(moved);
      least = way;
    }
  }
  return best;
}

function nearestWithin(area: Rectangle, { x, y, width, height }: Rectangle): Point {
  return {
    x: Math.max(area.x, Math.min(x, area.x + area.width - width)),
    y: Math.max(area.y, Math.min(y, area.y + area.height - height)),
  };
}
