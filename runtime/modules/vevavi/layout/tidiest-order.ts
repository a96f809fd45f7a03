import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import type { LinedCard } from './even-lines.js';
import { differenceOf, neighboursOf, type Pair } from './level-neighbours.js';
import { boundsOf } from './rectangles.js';
import { linedParts } from './rough-lines.js';
import { areEven } from './usual-gap.js';
import { type LayoutAxes, layoutAxes } from './vevavi-layout-coordinates.js';

/** What people see at once: how much each case counts against an order. */
const faults = {
  covering: 6,
  crossing: 6,
  touching: 1,
  crooked: 1,
  uneven: 0.5,
  torn: 2,
  unevened: 1.5,
  parted: 0.5,
  spread: 4,
};
/** Farther than this from one another, cards are not seen as one row or column. */
export const farthestInLine = 420;
/** Less than this above a card covers its name. */
const leastForName = 20;
/** Closer than this, they seem to touch. */
const leastGap = 8;
/** How much farther apart cards may come. */
const mostParted = 40;
/** How many times as long or high all of them together may become. */
const mostSpread = 4 / 3;
/** How much two gaps differ that do not look even. */
const leastUneven = 4;

/** The rows of cards, or their columns. */
interface Lines {
  axes: LayoutAxes;
  /** Cards that follow one another in them. */
  pairs: Pair<LinedCard>[];
  /** The cards that stand exactly level with another one. */
  levelIds: ReadonlySet<string>;
}

/** The rows first. */
const linesOf = (cards: readonly LinedCard[]): Lines[] =>
  [layoutAxes.vertical, layoutAxes.horizontal].map((axes) => {
    const pairs = neighboursOf(cards, axes).filter((pair) => gapOf(pair, axes) <= farthestInLine);
    const level = pairs.filter((pair) => isLevel(pair, axes)).flat();
    return { axes, pairs, levelIds: new Set(level.map(({ nodeId }) => nodeId)) };
  });

/** The gap between two cards that stand one after the other across the axis on which they may be level. */
const gapOf = ([one, other]: Pair<LinedCard>, { across, breadth }: LayoutAxes) =>
  other[across] - one[across] - one[breadth];

/** The gap as people see it, who do not look at the captions. */
const seenGapOf = (pair: Pair<LinedCard>, axes: LayoutAxes) =>
  gapOf(pair, axes) + (axes === layoutAxes.vertical ? pair[0].width - (pair[0].seenWidth ?? pair[0].width) : 0);

const unevennessOf = (pair: Pair<LinedCard>, next: Pair<LinedCard>, axes: LayoutAxes) =>
  Math.abs(seenGapOf(pair, axes) - seenGapOf(next, axes));
const isLevel = (pair: Pair<LinedCard>, axes: LayoutAxes) => areEven(differenceOf(pair, axes), 0);

/** Three that stand level one after the other. */
function triplesOf({ axes, pairs }: Lines): [Pair<LinedCard>, Pair<LinedCard>][] {
  const level = pairs.filter((pair) => isLevel(pair, axes));
  const next = new Map(level.map((pair) => [pair[0], pair]));
  return level.flatMap((pair) => {
    const after = next.get(pair[1]);
    return after ? [[pair, after]] : [];
  });
}

/** How far cards are from standing in rows and columns at even distances. */
export function disorderOf(cards: readonly LinedCard[]): number {
  const rowsAndColumns = linesOf(cards);
  let disorder = faults.covering * coveringOf(cards) + linedParts(cards).length;
  for (const [at, lines] of rowsAndColumns.entries()) {
    const { axes, pairs } = lines;
    for (const pair of pairs) {
      const way = Math.abs(differenceOf(pair, axes));
      if (!isLevel(pair, axes) && 2 * way <= Math.min(...pair.map((card) => card[axes.length]))) {
        disorder += faults.crooked;
      }
      const gap = gapOf(pair, axes);
      const isCoveringName = axes === layoutAxes.horizontal && gap < leastForName && pair[1].hasNameAbove;
      if (gap >= 0 && (gap < leastGap || isCoveringName)) disorder += faults.touching;
    }
    const { levelIds } = rowsAndColumns[1 - at]!;
    for (const [pair, next] of triplesOf(lines)) {
      // Cards of several widths that stand in columns cannot have even gaps as well.
      const areInLine = [...pair, next[1]].every(({ nodeId }) => levelIds.has(nodeId));
      if (!areInLine && unevennessOf(pair, next, axes) > leastUneven) disorder += faults.uneven;
    }
  }
  return disorder;
}

export function coveringOf(cards: readonly LinedCard[]): number {
  const grid = new RectangleGrid(cards);
  return cards.reduce((sum, card, at) => sum + grid.numbersAt(card).filter((number) => number > at).length, 0);
}

/** What is not in order after cards have gone to other places, and what was in order before. */
export const faultsOf = (before: readonly LinedCard[], after: readonly LinedCard[]) =>
  disorderOf(after) + (after === before ? 0 : lossOf(before, after));

/** How much of the order that cards had is lost when they stand at other places. */
export function lossOf(before: readonly LinedCard[], after: readonly LinedCard[]): number {
  const places = new Map(after.map((card) => [card.nodeId, card]));
  const placed = ([one, other]: Pair<LinedCard>): Pair<LinedCard> => [
    places.get(one.nodeId)!,
    places.get(other.nodeId)!,
  ];
  const now = linesOf(after);
  const [block, blockNow] = [boundsOf(before), boundsOf(after)];
  const isSpread = blockNow.width > mostSpread * block.width || blockNow.height > mostSpread * block.height;
  let loss = isSpread ? faults.spread : 0;
  for (const [at, lines] of linesOf(before).entries()) {
    const { axes, pairs } = lines;
    const areInLine = (cards: readonly LinedCard[]) => cards.every(({ nodeId }) => now[1 - at]!.levelIds.has(nodeId));
    for (const pair of pairs) {
      const [one, other] = placed(pair);
      if (other[axes.across] < one[axes.across]) loss += faults.crossing;
      if (!isLevel(pair, axes)) continue;
      if (!isLevel([one, other], axes)) loss += faults.torn;
      const isParted = gapOf([one, other], axes) > gapOf(pair, axes) + mostParted;
      if (isParted && !areInLine(pair)) loss += faults.parted;
    }
    for (const [pair, next] of triplesOf(lines)) {
      const wereEven = unevennessOf(pair, next, axes) <= 2;
      const areUneven = unevennessOf(placed(pair), placed(next), axes) > leastUneven;
      if (wereEven && areUneven && !areInLine([...pair, next[1]])) loss += faults.unevened;
    }
  }
  return loss;
}

/**
 * What of the new places of some cards is better than the old ones, also towards those around them, which stay: all, or those on
 * one axis, or nothing.
 */
export function withoutLoss(
  before: readonly LinedCard[],
  after: readonly LinedCard[],
  around: readonly LinedCard[] = [],
): readonly LinedCard[] {
  const all = [...before, ...around];
  if (lossOf(all, [...after, ...around]) === 0) return after;
  const proposals = [
    after,
    after.map((card, at) => ({ ...card, x: before[at]!.x })),
    after.map((card, at) => ({ ...card, y: before[at]!.y })),
    before,
  ]
    .filter((cards) => coveringOf(cards) <= coveringOf(after))
    .map((cards) => ({ cards, faults: faultsOf(all, [...cards, ...around]) }));
  return proposals.reduce((best, next) => (next.faults < best.faults ? next : best)).cards;
}
