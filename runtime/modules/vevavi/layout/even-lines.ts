import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { listsByKey } from '../../../../shared/values/lists-by-key.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import { pairsAstray } from './cards-astray.js';
import { evenlyPlaced } from './cards-evenly-placed.js';
import { isClearGap } from './close-parts.js';
import { joinedLines, startsOf } from './joined-lines.js';
import {
  crookednessOf,
  differenceOf,
  neighboursOf,
  type Pair,
  pairsOfTwoLines,
  usualDifference,
} from './level-neighbours.js';
import { boundsOf } from './rectangles.js';
import { farthestInLine } from './tidiest-order.js';
import { areEven, clearGaps, mostShared, usualGap } from './usual-gap.js';
import { placementGap } from './vevavi-fragment-placement.js';
import { type LayoutAxes, layoutAxes, type VevaviCard } from './vevavi-layout-coordinates.js';
import { graphComponents } from './vevavi-layout-layers.js';

const { horizontal, vertical } = layoutAxes;
const crossOf = (axes: LayoutAxes) => (axes === horizontal ? vertical : horizontal);
/** Names stand above cards, and are larger there when one looks from afar. */
export const roomForNames = 32;
const gapForWant = (axes: LayoutAxes) => (axes === vertical ? roomForNames : placementGap);
/** The names of texts and groups do not stand above them. */
export interface LinedCard extends VevaviCard {
  hasNameAbove?: boolean;
  isGroup?: boolean;
  /** The width of the picture, where its captions are wider. */
  seenWidth?: number;
}
type CardPair = Pair<LinedCard>;

/** How far one may begin below another, however high both are, to be level with it. */
const mostBelow = 104;

/** How far rows may be from level, on average, until they give way to columns that are much straighter. */
const mostUnlevel = 16;

/**
 * Straightens the rows that cards form already, or their columns where these are much straighter, and makes gaps that nearly
 * agree even. Then each two rows share columns where most of their cards nearly agree on them.
 */
export function inEvenLines(cards: readonly LinedCard[], closeness = amongCards): LinedCard[] {
  const [beside, beneath] = [neighboursOf(cards, vertical), neighboursOf(cards, horizontal)];
  const [unlevel, crooked] = [
    crookednessOf(beside.filter(areAlike), vertical),
    crookednessOf(beneath.filter(areAlike), horizontal),
  ];
  const areColumns = unlevel > mostUnlevel && crooked < 0.4 * unlevel;
  const [first, second] = areColumns ? [horizontal, vertical] : [vertical, horizontal];
  const [level, others] = areColumns ? [beneath, beside] : [beside, beneath];
  const nearly = level.filter(isNearly(first, closeness));
  // One that stands in no line goes to that beside it also from farther away.
  const inLine = new Set([...nearly, ...others.filter(isNearly(second, closeness))].flat());
  const joining = level
    .filter((pair) => pair.filter((card) => inLine.has(card)).length === 1)
    .filter(isNearly(first, amongSelected));
  const straight = [...nearly, ...joining, ...pairsAstray(level.filter(areCards), first)];
  const placed = inLines(cards, { axes: first, level: straight, pass: 'first' }, closeness);
  const across = neighboursOf(placed, second);
  const nearlyShared = pairsSharing(across, placed, second, closeness.agreeWithin).filter(isNearly(second, closeness));
  const shared = [...nearlyShared, ...pairsAstray(across.filter(areCards), second)];
  return inLines(placed, { axes: second, level: shared, pass: 'second' }, closeness);
}

/** The cards of each two neighbouring lines that are to stand at the same place in both. */
function pairsSharing(
  neighbours: readonly CardPair[],
  cards: readonly LinedCard[],
  axes: LayoutAxes,
  agreeWithin: number,
): CardPair[] {
  const starts = new Map<number, LinedCard>();
  for (const card of cards.toSorted((one, other) => other[axes.along] - one[axes.along])) {
    starts.set(card[axes.across], card);
  }
  const isStart = (card: LinedCard) => starts.get(card[axes.across]) === card;
  return pairsOfTwoLines(neighbours, axes).flatMap((pairs) => {
    const isWithin = (pair: CardPair, usual: number, most: number) =>
      Math.abs(differenceOf(pair, axes) - usual) <= most;
    if (crookednessOf(pairs, axes) <= agreeWithin) {
      const usual = usualDifference(pairs, axes);
      return pairs.filter((pair) => isWithin(pair, usual, 1.5 * placementGap));
    }
    // Others still begin at one place.
    return pairs.filter((pair) => pair.every(isStart) && isWithin(pair, 0, placementGap));
  });
}

const isNearly =
  (axes: LayoutAxes, closeness: Closeness) =>
  (pair: CardPair): boolean => {
    const lengths = pair.map((card) => card[axes.length]);
    const within = closeness[axes.along].levelWithin(Math.min(...lengths), Math.max(...lengths));
    // Cards stand in line with those in a group rather than with its frame.
    const most = !areAlike(pair) ? placementGap : axes === vertical ? mostBelow : Infinity;
    return Math.abs(differenceOf(pair, axes)) <= Math.min(within, most);
  };

/** Puts cards that stand one after the other, if only roughly, into one line with equal gaps, where most of them nearly begin. */
export function inSingleLine(cards: readonly LinedCard[]): LinedCard[] | undefined {
  const bounds = boundsOf(cards);
  const axes = bounds.width >= bounds.height ? horizontal : vertical;
  const { along, across, length, breadth } = axes;
  const inTurn = cards.toSorted((one, other) => one[along] - other[along]);
  const isLine = inTurn.every((card, at) => at === 0 || isNext(inTurn[at - 1]!, card, axes));
  const starts = cards.map((card) => card[across]).sort((one, other) => one - other);
  const narrowest = Math.min(...cards.map((card) => card[breadth]));
  if (!isLine || starts.at(-1)! - starts[0]! > 1.5 * narrowest) return undefined;

  const near = starts.map((start) => starts.filter((other) => Math.abs(other - start) <= placementGap));
  const [start] = mostShared(near.reduce((most, some) => (some.length > most.length ? some : most), [])).values;
  const gaps = inTurn.slice(1).map((card, at) => card[along] - inTurn[at]![along] - inTurn[at]![length]);
  const hasNames = axes === vertical && inTurn.slice(1).some(hasNameAbove);
  const usual = usualGap(gaps, hasNames ? roomForNames : 0) ?? gapForWant(axes);
  const placed = new Map<LinedCard, LinedCard>();
  let next = bounds[along];
  for (const [at, card] of inTurn.entries()) {
    placed.set(card, { ...card, [along]: Math.round(next), [across]: start });
    next += card[length] + (gaps[at]! > farthestInLine ? gaps[at]! : usual);
  }
  return cards.map((card) => placed.get(card)!);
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
export const inRows = (cards: readonly LinedCard[]) => inEvenLines(cards, amongSelected);

/** What nearly agrees, and is to agree. */
interface Nearness {
  /** `length` is that of the shortest card behind the gap. */
  isGapNear(gap: number, usual: number, length: number): boolean;
  /** How far apart edges may lie, for the lengths of a card and of the longest one in its line. */
  levelWithin(shorter: number, longer: number): number;
}
interface Closeness extends Record<'x' | 'y', Nearness> {
  /** How far the cards of two lines may be from standing at the same places, on average, to share them. */
  agreeWithin: number;
  /** The first card goes back to the others where all of them would have to come to it. */
  mayFirstGoBack?: true;
}

const near: Nearness = {
  levelWithin: (shorter) => Math.min(shorter / 2, Math.max(52, shorter / 4)),
  // Cards come closer for even gaps rather than go apart.
  isGapNear: (gap, usual) => !isClearGap(gap, usual) && gap <= usual + 2 * placementGap && gap >= usual - placementGap,
};
const amongCards: Closeness = { x: near, y: near, agreeWithin: placementGap, mayFirstGoBack: true };
/** The first card of a group stays in its frame, and the others come to it. */
export const amongMembers: Closeness = { x: near, y: near, agreeWithin: placementGap };
/** Selected cards of about one size share a row if they reach into it, and a hole for one card is closed. */
const amongSelected: Closeness = {
  agreeWithin: placementGap / 2,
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

/** One axis on which cards get into lines. */
interface Pass {
  axes: LayoutAxes;
  /** What is to be level, besides all that is exactly so. */
  level: readonly CardPair[];
  /** Cards that lie on one another part on the first axis where that is the shorter way, and else on the second. */
  pass: 'first' | 'second';
}

/** Puts cards level, and each line behind what stands before it. */
function inLines(
  cards: readonly LinedCard[],
  { axes, level, pass }: Pass,
  closeness: Closeness,
  mayFirstGoBack = closeness.mayFirstGoBack ?? false,
): LinedCard[] {
  const { along, across, length } = axes;
  const inTurn = cards.toSorted((one, other) => one[along] - other[along]);
  const before = cardsBefore(inTurn, { axes, pass }, closeness);
  const exact = inTurn
    .slice(1)
    .map((card, at): CardPair => [inTurn[at]!, card])
    .filter(([one, other]) => areEven(one[along], other[along]));
  const held = evenlyPlaced(cards, level, axes);
  const firm = pass === 'second' ? held : new Set<LinedCard>();
  const lines = joinedLines(inTurn, [...exact, ...level], { axes, before, held: firm });

  const starts = startsOf(lines, { axes, before, held });
  const straight = new Map(lines.flatMap((line, at) => line.map((card) => [card, starts[at]!] as const)));
  const areClosing = pass === 'first' && closeness === amongSelected;
  const inWay = new Map(
    lines.map((line: readonly LinedCard[]) => {
      const above = areClosing ? cardsAbove(line, cards, axes) : [];
      return [line, [...line.flatMap((card) => before.get(card)!), ...above]];
    }),
  );
  const endBefore = (line: readonly LinedCard[], places: ReadonlyMap<LinedCard, number>) =>
    Math.max(...inWay.get(line)!.map((other) => (places.get(other) ?? -Infinity) + other[length]));
  const gaps = lines.map((line, at) => starts[at]! - endBefore(line, straight));
  const hasNames = axes === vertical && lines.some((line, at) => gaps[at]! < Infinity && line.some(hasNameAbove));
  // Lines of text that stand close belong together, as those of a poem do.
  const isClose = (at: number) => axes === vertical && gaps[at]! < 2.5 * placementGap && lines[at]!.every(isText);
  const gapsWhere = (areClose: boolean) => gaps.filter((_, at) => isClose(at) === areClose);
  const usualOfAll = usualGap(gapsWhere(false), hasNames ? roomForNames : 0) ?? gapForWant(axes);
  const usualOfClose = usualGap(gapsWhere(true)) ?? usualOfAll;
  const usualGaps = pass === 'second' ? gapsOfParts(lines, gaps, across) : undefined;

  const placed = new Map<LinedCard, number>();
  const isGroupAt = (end: number) => (card: LinedCard) => card.isGroup && placed.get(card)! + card[length] === end;
  for (const [at, line] of lines.entries()) {
    const [start, end, gap] = [starts[at]!, endBefore(line, placed), gaps[at]!];
    const usual = usualGaps?.get(line[0]![across]) ?? (isClose(at) ? usualOfClose : usualOfAll);
    const hasGroup = line.some(({ isGroup }) => isGroup);
    // Groups have been laid apart as somebody wanted them.
    const isBehindGroup = line.some((card) => before.get(card)!.some(isGroupAt(end)));
    const isLeft = gap >= placementGap && (hasGroup || (isBehindGroup && axes === vertical));
    const isNear = !isLeft && closeness[along].isGapNear(gap, usual, Math.min(...line.map((card) => card[length])));
    // Groups that reach over one another go apart no farther than they must, and cards not as far as to one that stands alone.
    const most = hasGroup ? placementGap : 2.5 * gapForWant(axes);
    let place = end + usual;
    if (gap < 0) place = end + Math.min(usual, most);
    else if (areEven(gap, usual)) place = end + gap;
    else if (!isNear) place = Math.max(start, end + Math.min(Math.max(gap, gapForWant(axes)), usual));
    // A frame may have grown towards the cards beside it.
    const isBesideFrame = axes === horizontal && !hasGroup && isBehindGroup;
    if (gap >= 0 && isBesideFrame) place = Math.max(place, end + placementGap);
    for (const card of line) placed.set(card, Math.round(place));
  }
  const wayOf = (card: LinedCard) => placed.get(card)! - card[along];
  const ways = mayFirstGoBack ? waysOfFirst(lines, before, wayOf) : undefined;
  if (ways?.size) {
    const back = new Map(cards.map((card) => [card, { ...card, [along]: card[along] - (ways.get(card) ?? 0) }]));
    const pairs = level.map(([one, other]): CardPair => [back.get(one)!, back.get(other)!]);
    return inLines([...back.values()], { axes, level: pairs, pass }, closeness, false);
  }
  return cards.map((card) => ({ ...card, [along]: placed.get(card)! }));
}

/** What a line stands below as a whole: where wide gaps are closed, no card of it may get between the others. */
function cardsAbove(
  line: readonly LinedCard[],
  cards: readonly LinedCard[],
  { along, across, length, breadth }: LayoutAxes,
): LinedCard[] {
  const block = boundsOf(line);
  return cards.filter(
    (card) =>
      card[along] + card[length] <= block[along] &&
      card[across] < block[across] + block[breadth] &&
      card[across] + card[breadth] > block[across],
  );
}

/** Rows that share no columns have usual gaps of their own, by their places, if there are enough to tell. */
function gapsOfParts(
  lines: readonly (readonly LinedCard[])[],
  gaps: readonly number[],
  across: 'x' | 'y',
): Map<number, number | undefined> {
  const behind = lines.flatMap((line, at) =>
    gaps[at]! < Infinity ? [{ gap: gaps[at]!, rows: line.map((card) => `${card[across]}`) }] : [],
  );
  const links = behind.flatMap(({ rows }) => rows.map((target) => ({ source: rows[0]!, target })));
  const parts = graphComponents([...new Set(behind.flatMap(({ rows }) => rows))], links);
  return new Map(
    parts.flatMap((part) => {
      const own = clearGaps(behind.flatMap(({ gap, rows }) => (part.includes(rows[0]!) ? [gap] : [])));
      return part.map((row) => [Number(row), own.length > 2 ? usualGap(own) : undefined] as const);
    }),
  );
}

/** The way that all cards behind a single first one have gone for it, so that it has to go back instead. */
function waysOfFirst(
  lines: readonly (readonly LinedCard[])[],
  before: ReadonlyMap<LinedCard, readonly LinedCard[]>,
  wayOf: (card: LinedCard) => number,
): Map<LinedCard, number> {
  const firsts = new Set(
    lines.flatMap((line) => (line.length === 1 && before.get(line[0]!)!.length === 0 ? line : [])),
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
  { axes, pass }: Omit<Pass, 'level'>,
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
        pass === 'second' || (isNext(inTurn[number]!, card, axes) && !areLevel(inTurn[number]!, card));
      return [card, inWay.filter(isBefore).map((number) => inTurn[number]!)];
    }),
  );
}

/** Both cards, or both groups. */
const areAlike = ([one, other]: CardPair) => Boolean(one.isGroup) === Boolean(other.isGroup);
const areCards = (pair: CardPair) => !pair.some(({ isGroup }) => isGroup);
const isText = ({ hasNameAbove, isGroup }: LinedCard) => hasNameAbove === false && !isGroup;
const hasNameAbove = (card: LinedCard) => card.hasNameAbove;
