import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { listsByKey } from '../../../../shared/values/lists-by-key.js';
import { isClearGap } from './close-parts.js';
import { RectangleGrid } from './rectangle-grid.js';
import { boundsOf } from './rectangles.js';
import { placementGap } from './vevavi-fragment-placement.js';
import { type LayoutAxes, layoutAxes, type VevaviCard } from './vevavi-layout-coordinates.js';

const { horizontal, vertical } = layoutAxes;
const crossOf = (axes: LayoutAxes) => (axes === horizontal ? vertical : horizontal);
/** Names stand above cards, and are larger there when one looks from afar. */
export const roomForNames = 32;
const gapForWant = (axes: LayoutAxes) => (axes === vertical ? roomForNames : placementGap);
/** The names of texts and groups do not stand above them. */
export interface LinedCard extends VevaviCard {
  hasNameAbove?: boolean;
  isGroup?: boolean;
}

/** Which cards stand level on an axis: all in one line, all that nearly do, or only the first ones, which others follow. */
type Level = 'single' | 'all' | 'first';
type Order = Record<'x' | 'y', Level>;

const rows: Order = { y: 'all', x: 'first' };
const grid: Order = { y: 'all', x: 'all' };
const columns: Order = { y: 'first', x: 'all' };
/** Pictures of several sizes that are fitted together. */
const mosaic: Order = { y: 'first', x: 'first' };
const allOrders = [grid, rows, columns, mosaic];

/**
 * Straightens the lines that cards form already, and makes gaps that nearly agree even. Of the orders in which they may have
 * been laid it takes the one in which most cards stay, or a straighter one in which nearly as many do. Where they show none,
 * it makes a grid if they roughly form one, and else rows, unless columns are much straighter.
 */
export function inEvenLines(cards: readonly LinedCard[], closeness = amongCards, orders = allOrders): LinedCard[] {
  const found: { placed: LinedCard[]; moved: number; crookedness: number }[] = [];
  for (const order of orders) {
    const placed = inOrder(cards, order, closeness);
    const moved = placed.filter(({ x, y }, at) => x !== cards[at]!.x || y !== cards[at]!.y).length;
    const across = (['x', 'y'] as const).filter((axis) => order[axis] === 'all');
    found.push({ placed, moved, crookedness: sumOf(across.map((axis) => crookednessOf(cards, placed, axis))) });
    if (moved === 0) break;
  }
  const [inGrid, inRows, inColumns] = found;
  if (inGrid!.crookedness <= hardlyCrooked * cards.length && !hasHoles(inGrid!.placed, (inRows ?? inGrid)!.placed))
    return inGrid!.placed;
  const fewest = Math.min(...found.map(({ moved }) => moved));
  const fewMore = fewest + cards.length * smallPart;
  if (fewest === 0 || 2 * fewest < cards.length) return found.find(({ moved }) => moved <= fewMore)!.placed;
  const isGrid = inGrid!.crookedness <= mostCrooked * cards.length && !tearsRows(cards, inGrid!.placed);
  if (isGrid && !hasHoles(inGrid!.placed, inRows!.placed)) return inGrid!.placed;
  const areColumns = inColumns && inColumns.crookedness < 0.4 * inRows!.crookedness;
  return (areColumns ? inColumns : inRows!).placed;
}

/** How many cards more may go for straighter lines, as a part of all: on a neat canvas, the few that stand askew. */
const smallPart = 0.1;

/** How far cards of a grid lie from its lines, on average: of one that somebody has put in line, and of a rough one. */
const hardlyCrooked = 2;
const mostCrooked = 16;

/** Whether a grid keeps a card so far from the one before it in the row that there would be room for another of its size. */
function hasHoles(inGrid: readonly LinedCard[], inRows: readonly LinedCard[]): boolean {
  const cards = inGrid.map((card, at) => ({ ...card, aside: card.x - inRows[at]!.x }));
  return [...listsByKey(cards.map((card) => [card.y, card])).values()].some((row) => {
    const inTurn = row.toSorted((one, other) => one.x - other.x);
    return inTurn.some(({ aside, width }, at) => at > 0 && aside - inTurn[at - 1]!.aside >= width);
  });
}

/** Whether cards that follow one another in a row with even gaps would not do so any more. */
function tearsRows(cards: readonly LinedCard[], placed: readonly LinedCard[]): boolean {
  const places = new Map(cards.map((card, at) => [card, placed[at]!]));
  const areSpaced = ([one, two, three]: readonly LinedCard[]) =>
    areEven(one!.y, three!.y) && areEven(two!.x - one!.x - one!.width, three!.x - two!.x - two!.width);
  const inTurn = cards.toSorted((one, other) => one.y - other.y || one.x - other.x);
  return inTurn.some((card, at) => {
    const three = inTurn.slice(at, at + 3);
    const isRow = three.length === 3 && three[1]!.x >= card.x + card.width && areSpaced(three);
    return isRow && !areSpaced(three.map((each) => places.get(each)!));
  });
}

const sumOf = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0);

/** How far cards had to go that stand in one line now, apart from what all of them went. */
function crookednessOf(cards: readonly LinedCard[], placed: readonly LinedCard[], axis: 'x' | 'y'): number {
  const ways = listsByKey(placed.map((card, at) => [card[axis], card[axis] - cards[at]![axis]]));
  return sumOf(
    [...ways.values()].map((line) => {
      const middle = line.toSorted((one, other) => one - other)[Math.floor(line.length / 2)]!;
      return sumOf(line.map((way) => Math.abs(way - middle)));
    }),
  );
}

/** Puts cards that stand one after the other, if only roughly, into one line. */
export function inSingleLine(cards: readonly LinedCard[], closeness = amongCards): LinedCard[] | undefined {
  const bounds = boundsOf(cards);
  const axes = bounds.width >= bounds.height ? horizontal : vertical;
  const { along, breadth } = axes;
  const inTurn = cards.toSorted((one, other) => one[along] - other[along]);
  const isLine = inTurn.every((card, at) => at === 0 || isNext(inTurn[at - 1]!, card, axes));
  if (!isLine || bounds[breadth] > 2.5 * Math.min(...cards.map((card) => card[breadth]))) return undefined;
  return inOrder(cards, axes === horizontal ? { y: 'single', x: 'first' } : { y: 'first', x: 'single' }, closeness);
}

/** Whether cards neither stand in columns nor were fitted together with no room for names. */
export function mayBeInRows(cards: readonly LinedCard[]): boolean {
  const around = new RectangleGrid(cards);
  const isFitted = (card: LinedCard) =>
    around.numbersAt({ ...card, height: card.height + roomForNames - 1 }).length > around.numbersAt(card).length;
  const isInColumn = (card: LinedCard) => cards.some((other) => other !== card && areEven(other.x, card.x));
  return 3 * cards.filter(isFitted).length <= cards.length && !cards.every(isInColumn);
}

/** Puts selected cards into the rows in which one reads them. */
export const inRows = (cards: readonly LinedCard[]) => inEvenLines(cards, amongSelected, [grid, rows]);

/** What nearly agrees, and is to agree. */
interface Nearness {
  /** `length` is that of the shortest card behind the gap. */
  isGapNear(gap: number, usual: number, length: number): boolean;
  /** How far apart edges may lie, for the lengths of a card and of the longest one in its line. */
  levelWithin(shorter: number, longer: number): number;
}
interface Closeness extends Record<'x' | 'y', Nearness> {
  /** The first card goes back to the others where all of them would have to come to it. */
  mayFirstGoBack?: true;
}

const near: Nearness = {
  levelWithin: (shorter) => Math.min(shorter / 2, Math.max(52, shorter / 4)),
  isGapNear: (gap, usual) => gap < placementGap || (!isClearGap(gap, usual) && Math.abs(gap - usual) <= 48),
};
const amongCards: Closeness = { x: near, y: near, mayFirstGoBack: true };
/** The first card of a group stays in its frame, and the others come to it. */
export const amongMembers: Closeness = { x: near, y: near };
/** Selected cards of about one size share a row if they reach into it, and a hole for one card is closed. */
export const amongSelected: Closeness = {
  x: {
    ...near,
    isGapNear: (gap, usual, length) =>
      near.isGapNear(gap, usual, length) || gap <= (2 * usual <= length ? 2.5 : 1.5) * length,
  },
  y: {
    isGapNear: (gap, usual, length) => near.isGapNear(gap, usual, length) || gap <= length,
    levelWithin: (shorter, longer) => (2 * shorter < longer ? near.levelWithin(shorter, longer) : 0.9 * shorter),
  },
};
const inOrder = (cards: readonly LinedCard[], order: Order, closeness = amongCards) =>
  inLines(inLines(cards, vertical, order.y, closeness), horizontal, order.x, closeness);

/** How far the later one has to go until it stands behind the other. */
function wayBehind(one: Rectangle, other: Rectangle, { along, length }: LayoutAxes): number {
  const [wayOfOther, wayOfOne] = [one[along] + one[length] - other[along], other[along] + other[length] - one[along]];
  if (one[along] === other[along]) return Math.min(wayOfOther, wayOfOne);
  return one[along] < other[along] ? wayOfOther : wayOfOne;
}

/** Whether two are to stand one after the other on this axis: on which the way is shorter, if they overlap. */
function isNext(one: Rectangle, other: Rectangle, axes: LayoutAxes): boolean {
  const way = wayBehind(one, other, axes);
  return way <= 0 || way < wayBehind(one, other, crossOf(axes));
}

/** Puts cards level, and each line behind what stands before it. */
function inLines(
  cards: readonly LinedCard[],
  axes: LayoutAxes,
  level: Level,
  closeness: Closeness,
  mayFirstGoBack = closeness.mayFirstGoBack ?? false,
): LinedCard[] {
  const { along, across, length } = axes;
  const { isGapNear, levelWithin } = closeness[along];
  const inTurn = cards.toSorted((one, other) => one[along] - other[along]);
  const before = level === 'single' ? new Map<LinedCard, LinedCard[]>() : cardsBefore(inTurn, axes, closeness);
  const lines: LinedCard[][] = [];
  const longest: number[] = [];
  const lineOf = new Map<LinedCard, number>();
  for (const card of inTurn) {
    const inWay = before.get(card) ?? [];
    // A line stands behind all that is in the way of its cards.
    const earliest = Math.max(-1, ...inWay.map((other) => lineOf.get(other)!)) + 1;
    const lineWhere = (isLevel: (line: readonly LinedCard[], at: number) => boolean) =>
      lines.findIndex((line, at) => at >= earliest && isLevel(line, at));
    // The last one of a line is the nearest.
    const exact = lineWhere((line) => areEven(card[along], line.at(-1)![along]));
    // Where cards follow what stands before them, only those stay level that are so already.
    const mayBeNear = level !== 'first' || inWay.length === 0;
    const isNear = (line: readonly LinedCard[], at: number) => {
      const lengths = [card[length], longest[at]!] as const;
      const within = levelWithin(Math.min(...lengths), Math.max(...lengths));
      // A row may rise and fall as it was laid by hand.
      const middle = line[axes === vertical ? line.length >> 1 : 0]!;
      return level === 'single' || (mayBeNear && card[along] - middle[along] <= within);
    };
    const found = exact < 0 ? lineWhere(isNear) : exact;
    const at = found < 0 ? lines.length : found;
    lineOf.set(card, at);
    longest[at] = Math.max(card[length], longest[at] ?? 0);
    if (at === lines.length) lines.push([card]);
    else lines[at]!.push(card);
  }

  const starts = lines.map((line) => {
    const { value, times } = mostShared(line.map((card) => card[along]))!;
    // Others may stand evenly behind the first group of a line, which the rest follows where no two agree.
    const [first] = line.filter(({ isGroup }) => isGroup).toSorted((one, other) => one[across] - other[across]);
    return times === 1 && first ? first[along] : value;
  });
  const straight = new Map(lines.flatMap((line, at) => line.map((card) => [card, starts[at]!] as const)));
  const endBefore = (line: readonly LinedCard[], places: ReadonlyMap<LinedCard, number>) =>
    Math.max(
      ...line.flatMap((card) =>
        (before.get(card) ?? []).map((other) => (places.get(other) ?? -Infinity) + other[length]),
      ),
    );
  // A line of text keeps its gap below a title that goes down to its row.
  const laid = new Map(cards.map((card) => [card, card[along]]));
  const gaps = lines.map((line, at) => {
    const gap = starts[at]! - endBefore(line, straight);
    return gap < 0 && line.every(isText)
      ? Math.max(gap, Math.min(...line.map((card) => card[along])) - endBefore(line, laid))
      : gap;
  });
  const hasNames = axes === vertical && lines.some((line, at) => gaps[at]! < Infinity && line.some(hasNameAbove));
  // Lines of text that stand close belong together, as those of a poem do.
  const isClose = (at: number) => axes === vertical && gaps[at]! < 2.5 * placementGap && lines[at]!.every(isText);
  const [close, wide] = [gaps.filter((_, at) => isClose(at)), gaps.filter((_, at) => !isClose(at))];
  const usualClose = usualGap(close);
  const usualWide = usualGap(wide, hasNames ? roomForNames : 0) ?? gapForWant(axes);
  const placed = new Map<LinedCard, number>();
  for (const [at, line] of lines.entries()) {
    const [start, end, gap] = [starts[at]!, endBefore(line, placed), gaps[at]!];
    const usual = isClose(at) ? (usualClose ?? usualWide) : usualWide;
    // Groups have been laid apart as somebody wanted them.
    const isLeft = gap >= placementGap && line.some(({ isGroup }) => isGroup);
    const isNear = !isLeft && isGapNear(gap, usual, Math.min(...line.map((card) => card[length])));
    const isApart = gap >= 0 && !areEven(gap, usual) && !isNear;
    // Groups that reach over one another go apart no farther than they must, and cards not as far as to one that stands alone.
    const most = line.some(({ isGroup }) => isGroup) ? placementGap : 2.5 * gapForWant(axes);
    const wanted = gap < 0 ? Math.min(usual, most) : usual;
    const even = end + (gap >= 0 && areEven(gap, usual) ? gap : wanted);
    const place = isApart ? Math.max(start, end + Math.min(gap, usual)) : even;
    for (const card of line) placed.set(card, Math.round(place));
  }
  const wayOf = (card: LinedCard) => placed.get(card)! - card[along];
  const ways = mayFirstGoBack ? waysOfFirst(lines, before, wayOf) : undefined;
  if (ways?.size) {
    const back = cards.map((card) => ({ ...card, [along]: card[along] - (ways.get(card) ?? 0) }));
    return inLines(back, axes, level, closeness, false);
  }
  return cards.map((card) => ({ ...card, [along]: placed.get(card)! }));
}

/** The way that all cards behind a single first one have gone for it, so that it has to go back instead. */
function waysOfFirst(
  lines: readonly (readonly LinedCard[])[],
  before: ReadonlyMap<LinedCard, readonly LinedCard[]>,
  wayOf: (card: LinedCard) => number,
): Map<LinedCard, number> {
  const firsts = new Set(
    lines.flatMap((line) => (line.length === 1 && before.get(line[0]!)?.length === 0 ? line : [])),
  );
  const behind = listsByKey(
    [...before].flatMap(([card, inWay]) =>
      inWay.filter((other) => firsts.has(other)).map((other) => [other, wayOf(card)] as const),
    ),
  );
  return new Map(
    [...behind].flatMap(([first, ways]) =>
      ways.length > 1 && ways[0] !== 0 && ways.every((way) => way === ways[0]) ? [[first, ways[0]!] as const] : [],
    ),
  );
}

/** Which cards stand in the way of each, towards the start of the axis. */
function cardsBefore(
  inTurn: readonly LinedCard[],
  axes: LayoutAxes,
  closeness: Closeness,
): Map<LinedCard, LinedCard[]> {
  const { along, length } = axes;
  // What reaches into a row gets a place in it.
  const areLevel = (one: LinedCard, other: LinedCard) => {
    const lengths = [one[length], other[length]] as const;
    const within = closeness[along].levelWithin(Math.min(...lengths), Math.max(...lengths));
    return closeness === amongSelected && other[along] - one[along] <= within;
  };
  const grid = new RectangleGrid(inTurn);
  const start = boundsOf(inTurn)[along];
  return new Map(
    inTurn.map((card, at) => {
      const way = { ...card, [along]: start - 1, [length]: card[along] + card[length] - start + 1 };
      const inWay = grid.numbersAt(way).filter((number) => number < at);
      // What overlaps less from above than from the side is put beside the other, last.
      const isBefore = (number: number) =>
        axes === horizontal || (isNext(inTurn[number]!, card, axes) && !areLevel(inTurn[number]!, card));
      return [card, inWay.filter(isBefore).map((number) => inTurn[number]!)];
    }),
  );
}

const isText = ({ hasNameAbove, isGroup }: LinedCard) => hasNameAbove === false && !isGroup;
const hasNameAbove = (card: LinedCard) => card.hasNameAbove;

/** Pixels have been rounded. */
export const areEven = (one: number, other: number) => Math.abs(one - other) <= 2;

/** The gap that people have chosen, as far as can be seen: the one that most share, or else one in the middle. */
export function usualGap(gaps: readonly number[], least = 0): number | undefined {
  const clear = gaps.filter((gap) => gap >= 0 && gap < Infinity).sort((one, other) => one - other);
  const shared = mostShared(clear);
  if (!shared || shared.times > Math.max(1, clear.length / 4)) return shared?.value;
  return Math.max(least, clear[Math.floor((clear.length - 1) / 2)]!);
}

/** The least of the values that most share, if only each has its own. */
function mostShared(values: readonly number[]): { value: number; times: number } | undefined {
  const inTurn = values.toSorted((one, other) => one - other);
  let shared = inTurn.length > 0 ? { value: inTurn[0]!, times: 1 } : undefined;
  let first = 0;
  for (const [at, value] of inTurn.entries()) {
    while (!areEven(inTurn[first]!, value)) first += 1;
    const times = at - first + 1;
    if (times > shared!.times) shared = { value: inTurn[first]!, times };
  }
  return shared;
}
