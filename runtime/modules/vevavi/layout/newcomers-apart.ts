import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import { roomForNames } from './even-lines.js';
import { boundsOf, commonOf } from './rectangles.js';
import { areEven } from './usual-gap.js';
import { placementGap } from './vevavi-fragment-placement.js';
import { layoutAxes, type VevaviCard } from './vevavi-layout-coordinates.js';

type InLine = (cards: readonly VevaviCard[]) => readonly VevaviCard[];

/**
 * Puts cards in line, also those that were laid on others that stand exactly in rows and columns. One gets a place in their
 * row, if none has to leave its line for it and no other row has to move. Otherwise, and where there are several, the others
 * stay, and these get the nearest free places beside and below them.
 *
 * Selected cards may share rows into which they only reach, so `inOwnRows` is tried for them as well: it may put the newcomers
 * between the rows of the others. Where it is not given, they only step aside, and not before `room`, the corner of that of a group.
 */
export function withNewcomersApart(
  cards: readonly VevaviCard[],
  inLine: InLine,
  { inOwnRows, room }: { inOwnRows?: InLine; room?: Point } = {},
): readonly VevaviCard[] {
  const placed = inLine(cards);
  const { piled, lines, linesOf, newcomers } = newcomersAmong(cards);
  if (piled.every(({ others }) => others.length === 0)) return placed;
  const broken = brokenOf(lines, placed);
  // Cards that lie loosely on one another have no rows yet.
  const haveRows = piled.every(
    ({ card, others }) => others.length === 0 || newcomers.includes(card) || linesOf(card) > 0,
  );
  const others = cards.filter((card) => !newcomers.includes(card));
  const apart = [...(newcomers.length > 0 ? inLine(others) : others)];
  const between = haveRows && inOwnRows ? inLine(inOwnRows(cards)) : undefined;
  const isBetween = between && brokenOf(lines, between) === 0 && areColumnsKept(apart, between, newcomers);
  if (newcomers.length === 0) return isBetween ? between : placed;
  if (newcomers.length === 1 && broken === 0 && isOneLineMoved(newcomers[0]!, placed, apart)) return placed;
  if (isBetween) return between;
  for (const card of newcomers) {
    const aside = inOwnRows ? [] : placesAside(card, apart, room?.x ?? -Infinity);
    const place = nearestFree(card, apart, [...placesInLine(apart), ...aside]);
    if (!inOwnRows && isFar(card, place)) return placed;
    apart.push({ ...card, ...place });
  }
  const places = new Map(apart.map((card) => [card.nodeId, card]));
  const even = inLine(cards.map(({ nodeId }) => places.get(nodeId)!));
  return brokenOf(lines, even) <= broken ? even : placed;
}

/** Cards that were laid on others, which stand in line. */
export function newcomersAmong<Card extends VevaviCard>(cards: readonly Card[], isOver = isWellOver) {
  const grid = new RectangleGrid(cards);
  const piled = cards.map((card) => {
    const others = grid.numbersAt(card).map((number) => cards[number]!);
    return { card, others: others.filter((other) => other !== card && isOver(card, other)) };
  });
  const lines = piled.some(({ others }) => others.length > 0) ? exactLines(cards, grid) : [];
  const linesOf = ({ nodeId }: VevaviCard) => lines.filter(({ ids }) => ids.includes(nodeId)).length;
  // Whatever came last stands in line with fewer others.
  const isNewer = (card: VevaviCard, other: VevaviCard) => linesOf(card) < linesOf(other);
  const newcomers = piled.flatMap(({ card, others }) => (others.some((other) => isNewer(card, other)) ? card : []));
  return { piled, lines, linesOf, newcomers };
}

/** Whether only cards in the row of the newcomer make room for it, or only those in its column. */
function isOneLineMoved(newcomer: VevaviCard, placed: readonly VevaviCard[], without: readonly VevaviCard[]): boolean {
  const places = new Map(placed.map((card) => [card.nodeId, card]));
  const place = places.get(newcomer.nodeId)!;
  const moved = without.map((card) => [card, places.get(card.nodeId)!] as const);
  return (['x', 'y'] as const).some((axis) =>
    moved.every(([{ x, y }, card]) => (x === card.x && y === card.y) || areEven(card[axis], place[axis])),
  );
}

/** Whether the newcomers stay near, below the first of the others, and these hardly go sideways for them. */
function areColumnsKept(
  others: readonly VevaviCard[],
  placed: readonly VevaviCard[],
  newcomers: readonly VevaviCard[],
): boolean {
  const places = new Map(placed.map((card) => [card.nodeId, card]));
  const placeOf = ({ nodeId }: VevaviCard) => places.get(nodeId)!;
  const top = Math.min(...others.map((card) => placeOf(card).y));
  return (
    newcomers.every((card) => placeOf(card).y > top && !isFar(card, placeOf(card))) &&
    others.every((card) => Math.abs(placeOf(card).x - card.x) <= placementGap)
  );
}

/** Whether a card would go farther than one must that lies on another with less than its half. */
const isFar = (card: Rectangle, { x, y }: Point) =>
  Math.abs(x - card.x) > card.width / 2 + placementGap || Math.abs(y - card.y) > card.height / 2 + roomForNames;

/** One that reaches over another by less only has to go aside. */
function isWellOver(one: Rectangle, other: Rectangle): boolean {
  const { width, height } = commonOf(one, other);
  return Math.min(width, height) > placementGap;
}

interface ExactLine {
  along: 'x' | 'y';
  ids: [string, string];
}

/** The neighbours that stand exactly beside or beneath one another. By hand, one gets them there only nearly. */
function exactLines(cards: readonly VevaviCard[], grid: RectangleGrid): ExactLine[] {
  return Object.values(layoutAxes).flatMap(({ along, across, length }) =>
    cards.flatMap((card) => {
      const end = card[along] + card[length];
      const [next] = grid
        .numbersAt({ ...card, [along]: end, [length]: card[length] + 1 })
        .map((number) => cards[number]!)
        .filter((other) => Math.round(card[across]) === Math.round(other[across]) && other[along] >= end)
        .sort((one, other) => one[along] - other[along]);
      const isNear = next && next[along] - end <= Math.min(card[length], next[length]);
      return isNear ? [{ along: across, ids: [card.nodeId, next.nodeId] as [string, string] }] : [];
    }),
  );
}

function brokenOf(lines: readonly ExactLine[], placed: readonly VevaviCard[]): number {
  const places = new Map(placed.map((card) => [card.nodeId, card]));
  return lines.filter(({ along, ids: [one, other] }) => !areEven(places.get(one)![along], places.get(other)![along]))
    .length;
}

/** Level with others beside them, and flush below them. */
const placesInLine = (others: readonly VevaviCard[]): Point[] =>
  others.flatMap(({ x, y, width, height }) => [
    { x: x + width + placementGap, y },
    { x, y: y + height + roomForNames },
  ]);

/** Just off others, on either side and below, but not before the start of a group. */
const placesAside = (card: VevaviCard, others: readonly VevaviCard[], start: number): Point[] =>
  others
    .flatMap(({ x, y, width, height }) => [
      { x: x - card.width - placementGap, y: card.y },
      { x: x + width + placementGap, y: card.y },
      { x: card.x, y: y + height + roomForNames },
    ])
    .filter(({ x }) => x >= start);

function nearestFree(card: VevaviCard, others: readonly VevaviCard[], places: readonly Point[]): Point {
  const occupied = new RectangleGrid(others, placementGap);
  const block = boundsOf(others);
  const wayTo = ({ x, y }: Point) => Math.hypot(x - card.x, y - card.y);
  const [nearest] = places
    .filter((place) => occupied.numbersAt({ ...card, ...place }).length === 0)
    .sort((one, other) => wayTo(one) - wayTo(other));
  return nearest ?? { x: block.x, y: block.y + block.height + roomForNames };
}
