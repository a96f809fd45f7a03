import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import { RoomInSight } from '../../../../shared/vevavi/room-in-sight.js';
import {
  arrivalRowLength,
  importedAssetNodePositions,
  type VevaviAssetSize,
} from '../../../../shared/vevavi/vevavi-node-geometry.js';
import { RectangleGrid } from './rectangle-grid.js';
import { boundsOf, commonOf, grownBy, movedTo, overlapOf } from './rectangles.js';
import { nearestFreePosition, placementGap } from './vevavi-fragment-placement.js';

/** Cards that come together, in one of the ways in which they can lie around the hand. */
export type Arrangement = readonly Rectangle[];

/** The usual rows, and all shorter and longer ones, the most similar first. */
export function assetArrangements(assets: readonly VevaviAssetSize[], hand: Point): Arrangement[] {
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
  /** Where the user can see cards; the canvas around the hand where nobody knows. */
  view?: Rectangle;
  /** The open group that takes in what is put there. */
  group?: { frame: Rectangle; room: Rectangle };
  /** Whether a group is what the user puts there. */
  isGroup?: boolean;
}

export interface PutCards {
  isGroup?: boolean;
  /** Whether the user has pointed there. Only then an open group takes them in. */
  hasHand?: boolean;
}

export interface PlacesAtHand {
  places: Point[];
  /** The group that takes the cards in. */
  groupId?: string;
}

/** An arrangement that is less usual has to bring the cards this much nearer to the hand. */
const worthAnother = 48;
const reachWithoutView = 1_500;

/**
 * Where cards lie that the user puts on the canvas: where the hand lets them go, or else in the nearest free room in view, in
 * the arrangement that fits there. A group that takes them in grows where it must, but under nothing else. Where no room is
 * free, they lie on top of others near the hand, where they cover little.
 */
export function placesAtHand(
  arrangements: readonly Arrangement[],
  { taken, view, group, isGroup }: AroundHand,
): Rectangle[] {
  const usual = boundsOf(arrangements[0]!);
  const inView = view ?? grownBy(reachWithoutView, usual);
  const inside = group ? commonOf(group.room, inView) : inView;
  const free = nearest(arrangements, taken, inside) ?? (group && besideMembers(arrangements, { taken, group, inView }));
  if (free) return free.cards;
  const onTop = isGroup
    ? undefined
    : (coveringLeast(arrangements, taken, inside) ?? coveringLeast(arrangements, taken, inView));
  if (onTop) return movedTo(besideTwins(boundsOf(onTop.cards), taken), onTop.cards);
  // The frame of a group would lie below the others, and so many cards that nobody could see what they cover.
  const occupied = new RectangleGrid([...taken, ...(group ? [group.frame] : [])], placementGap);
  return movedTo(nearestFreePosition(usual, usual, occupied, placementGap), arrangements[0]!);
}

interface Found {
  cards: Rectangle[];
  /** How far they lie from the hand, and more for what they cover. */
  way: number;
}

function nearest(arrangements: readonly Arrangement[], taken: readonly Rectangle[], area: Rectangle) {
  if (area.width <= 0 || area.height <= 0) return undefined;
  const hidden = new RectangleGrid(taken.map(withTitle));
  const room = new RoomInSight({ visibleBounds: area, zoom: 1 }, taken);
  let best: Found | undefined;
  for (const cards of arrangements) {
    const block = boundsOf(cards);
    const isClear = room.sees(block) && cards.every((card) => hidden.isFree(withTitle(card)));
    const place = isClear ? block : room.find([block], block);
    const way = place ? Math.hypot(place.x - block.x, place.y - block.y) : Infinity;
    if (place && (!best || way + worthAnother < best.way)) best = { cards: movedTo(place, cards), way };
  }
  return best;
}

/** Lets the group grow to the side where that brings the cards nearest to the hand. */
function besideMembers(
  arrangements: readonly Arrangement[],
  { taken, group: { frame, room }, inView }: Required<Pick<AroundHand, 'taken' | 'group'>> & { inView: Rectangle },
): Found | undefined {
  const { width, height } = boundsOf(arrangements[0]!);
  const more = Math.max(width, height) + 2 * placementGap;
  const sides = [
    { x: room.x + more, y: room.y },
    { x: room.x, y: room.y + more },
    { x: room.x - more, y: room.y },
    { x: room.x, y: room.y - more },
  ];
  const found = sides.flatMap((side) => {
    const area = commonOf(boundsOf([room, { ...room, ...side }]), inView);
    const placed = nearest(arrangements, taken, area);
    return placed && !growsUnder(frame, placed.cards, taken) ? placed : [];
  });
  return nearestOf(found);
}

/** Whether the frame would come to lie under more of what is beside it. Members are in it already. */
function growsUnder(frame: Rectangle, cards: Arrangement, others: readonly Rectangle[]): boolean {
  const grown = boundsOf([frame, grownBy(placementGap, boundsOf(cards))]);
  return others.some((other) => overlapOf(other, grown) > overlapOf(other, frame));
}

function coveringLeast(arrangements: readonly Arrangement[], taken: readonly Rectangle[], area: Rectangle) {
  const room = new RoomInSight({ visibleBounds: area, zoom: 1 }, taken);
  const found = arrangements.flatMap((cards): Found | [] => {
    const block = boundsOf(cards);
    const place = room.leastCovered(block, block);
    return place ? { cards: movedTo(place, cards), way: room.costOf({ ...block, ...place }, block) } : [];
  });
  return nearestOf(found);
}

const nearestOf = (found: readonly Found[]) => found.toSorted((one, other) => one.way - other.way)[0];

/** Exactly on another card nobody would see that there are two. */
function besideTwins(place: Point, others: readonly Rectangle[]): Point {
  const twin = others.some(({ x, y }) => Math.hypot(x - place.x, y - place.y) < placementGap / 2);
  return twin ? besideTwins({ x: place.x + placementGap, y: place.y + placementGap }, others) : place;
}

/** The title stands above its card. */
function withTitle({ x, y, width, height }: Rectangle): Rectangle {
  return { x, y: y - titleHeight, width, height: height + titleHeight };
}

const titleHeight = 20;
