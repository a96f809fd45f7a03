import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { columnsNear } from './cards-in-grid.js';
import type { LinedCard } from './even-lines.js';
import { boundsOf } from './rectangles.js';
import { areEven, mostShared } from './usual-gap.js';
import { placementGap } from './vevavi-fragment-placement.js';

/** The cards in parts: within each, they stand exactly level with one another, or in columns. */
export function linedParts<Card extends Rectangle>(cards: readonly Card[]): Card[][] {
  const left = new Set(cards);
  return cards.flatMap((first) => {
    if (!left.delete(first)) return [];
    const part = [first];
    // The list grows while it is walked.
    for (const card of part) {
      for (const other of left) {
        if (!areEven(card.x, other.x) && !areEven(card.y, other.y)) continue;
        part.push(other);
        left.delete(other);
      }
    }
    return [part];
  });
}

/**
 * The cards in the rows that they form only roughly: each level with its row, and below the nearest card of the longest one. What
 * stands in a row by itself forms a column with the others, and wide stairs become one row.
 */
export function inRoughLines(cards: readonly LinedCard[]): LinedCard[] {
  const block = boundsOf(cards);
  const rows = roughRows(cards);
  const inTurn = cards.toSorted((one, other) => one.x - other.x);
  const areStairs = inTurn.every((card, at) => at === 0 || inTurn[at - 1]!.x + inTurn[at - 1]!.width <= card.x);
  if (areStairs && rows.length === cards.length && block.width > block.height) {
    return cards.map((card) => ({ ...card, y: block.y }));
  }
  const longest = rows.reduce((one, other) => (other.length > one.length ? other : one));
  const starts =
    longest.length > 1 ? longest.map(({ x }) => x) : mostShared(cards.map(({ x }) => x)).values.slice(0, 1);
  const columnOf = new Map(rows.flatMap((row) => columnsNear(row, starts, block)));
  let end = -Infinity;
  const columns = starts.map((start, column) => {
    const place = Math.max(start, end + placementGap);
    // The last one of a row needs no room for others.
    const widths = rows.flatMap((row) =>
      row.slice(0, -1).flatMap((card) => (columnOf.get(card) === column ? card.width : [])),
    );
    end = place + Math.max(0, ...widths);
    return place;
  });
  const places = new Map(
    rows.flatMap((row) => {
      const y = Math.min(...row.map((card) => card.y));
      return row.map((card) => [card, { x: columns[columnOf.get(card)!]!, y }] as const);
    }),
  );
  return cards.map((card) => ({ ...card, ...places.get(card)! }));
}

/** A card belongs to a row if it begins before most of that ends, and stands beside all of its cards. */
function roughRows<Card extends Rectangle>(cards: readonly Card[]): Card[][] {
  const rows: Card[][] = [];
  const middle = ({ y, height }: Rectangle) => y + height / 2;
  const isBeside = (one: Rectangle, other: Rectangle) =>
    Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x) <
    Math.min(one.width, other.width) / 2;
  for (const card of cards.toSorted((one, other) => middle(one) - middle(other))) {
    const row = rows.at(-1);
    const end = row ? row.reduce((sum, { y, height }) => sum + y + height, 0) / row.length : 0;
    if (row && card.y < end && row.every((other) => isBeside(card, other))) row.push(card);
    else rows.push([card]);
  }
  return rows.map((row) => row.sort((one, other) => one.x - other.x));
}
