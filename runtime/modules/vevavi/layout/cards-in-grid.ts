import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { newCardGaps } from '../../../../shared/vevavi/new-card-gaps.js';
import { isClearGap } from './close-parts.js';
import { type LinedCard, roomForNames } from './even-lines.js';
import { boundsOf } from './rectangles.js';
import { usualGap } from './usual-gap.js';
import { placementGap } from './vevavi-fragment-placement.js';

/** How far a card may go for its column, in its widths. */
const farthest = 1.75;
/** How far it may go where rows are in order without columns, which may be wanted so. */
const farthestInPlace = 0.5;
/** How many times as long as others the cards of a grid may be. */
const mostUnlike = 1.75;
const leastGap = placementGap / 2;

/**
 * The cards in columns, if they stand in rows of equally many, roughly: the first of each in the first column, and so on. Only
 * the last row may be shorter.
 */
export function inGrid(cards: readonly LinedCard[], { areInPlace }: { areInPlace: boolean }): LinedCard[] | undefined {
  const rows = rowsOf(cards);
  const count = rows[0]?.length ?? 0;
  const full = rows.filter((row) => row.length === count);
  const areFull = full.length === rows.length || (full.length === rows.length - 1 && rows.at(-1)!.length < count);
  const areLikeGrid = count > 2 && full.length > 1 && areFull;
  if (!areLikeGrid || !areAlike(cards.map(({ width }) => width)) || !areAlike(cards.map(({ height }) => height))) {
    return undefined;
  }
  const gapsBelow = rows.slice(1).map((row, at) => topOf(row) - bottomOf(rows[at]!));
  const gapsInRows = full.map((row) => row.slice(1).map((card, at) => card.x - row[at]!.x - row[at]!.width));
  const leastGaps = gapsInRows[0]!.map((_, at) => Math.min(...gapsInRows.map((gaps) => gaps[at]!)));
  if (hasClearGap(gapsBelow) || hasClearGap(leastGaps)) return undefined;

  const block = boundsOf(cards);
  const usualStarts = full[0]!.map((_, at) => middleOf(full.map((row) => row[at]!.x)));
  const columnOf = new Map(rows.flatMap((row) => columnsNear(row, usualStarts, block)));
  const widths = usualStarts.map((_, column) =>
    Math.max(...cards.filter((card) => columnOf.get(card) === column).map(({ width }) => width)),
  );
  // Where columns stand clear of one another already, they keep their gaps.
  const gapsBetween = widths.slice(1).map((_, at) => usualStarts[at + 1]! - usualStarts[at]! - widths[at]!);
  const areClear = 2 * gapsBetween.filter((gap) => gap >= leastGap).length > gapsBetween.length;
  const gapBeside = Math.max(leastGap, usualGap(areClear ? gapsBetween : gapsInRows.flat()) ?? placementGap);
  const gapBelow = Math.max(usualGap(gapsBelow) ?? 0, cards.some(hasNameAbove) ? roomForNames : placementGap);

  const columns = startsOf(block.x, widths, gapBeside);
  const tops = startsOf(
    block.y,
    rows.map((row) => Math.max(...row.map(({ height }) => height))),
    gapBelow,
  );
  const rowOf = new Map(rows.flatMap((row, at) => row.map((card) => [card, at] as const)));
  const placed = cards.map((card) => ({ ...card, x: columns[columnOf.get(card)!]!, y: tops[rowOf.get(card)!]! }));
  const most = areInPlace ? farthestInPlace : farthest;
  return placed.every(({ x, width }, at) => Math.abs(x - cards[at]!.x) <= most * width) ? placed : undefined;
}

const hasNameAbove = (card: LinedCard) => card.hasNameAbove;

/** Where lines of these lengths begin. */
function startsOf(first: number, lengths: readonly number[], gap: number): number[] {
  let next = first;
  return lengths.map((length) => {
    const start = next;
    next += length + gap;
    return Math.round(start);
  });
}

const areAlike = (lengths: readonly number[]) => Math.max(...lengths) <= mostUnlike * Math.min(...lengths);

/** Whether one was left to keep parts apart. */
function hasClearGap(gaps: readonly number[]): boolean {
  const usual = usualGap(gaps) ?? 0;
  return gaps.some((gap) => gap > newCardGaps.beside && isClearGap(gap, Math.max(usual, placementGap)));
}

const topOf = (row: readonly LinedCard[]) => Math.min(...row.map(({ y }) => y));
const bottomOf = (row: readonly LinedCard[]) => Math.max(...row.map(({ y, height }) => y + height));
const middleOf = (values: readonly number[]) => values.toSorted((one, other) => one - other)[(values.length - 1) >> 1]!;

/** Cards of which each lies beside all others of its row with about its half. */
function rowsOf(cards: readonly LinedCard[]): LinedCard[][] {
  const rows: LinedCard[][] = [];
  const areBeside = (one: LinedCard, other: LinedCard) =>
    Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y) >=
    0.4 * Math.min(one.height, other.height);
  for (const card of cards.toSorted((one, other) => one.y + one.height / 2 - other.y - other.height / 2)) {
    const row = rows.at(-1);
    if (row?.every((other) => areBeside(card, other))) row.push(card);
    else rows.push([card]);
  }
  return rows.map((row) => row.sort((one, other) => one.x - other.x));
}

/** The column of each card in a row. A shorter one that stood in the middle begins in the first. */
export function columnsNear(
  row: readonly LinedCard[],
  starts: readonly number[],
  block: Rectangle,
): (readonly [LinedCard, number])[] {
  const { x, width } = boundsOf(row);
  const isInMiddle = x > block.x + placementGap && Math.abs(x + width / 2 - block.x - block.width / 2) <= placementGap;
  let next = 0;
  return row.map((card, at) => {
    const wayTo = (column: number) => Math.abs(starts[column]! - card.x);
    const last = isInMiddle ? next : starts.length - row.length + at;
    let nearest = next;
    for (let column = next; column <= last; column += 1) if (wayTo(column) < wayTo(nearest)) nearest = column;
    next = nearest + 1;
    return [card, nearest];
  });
}
