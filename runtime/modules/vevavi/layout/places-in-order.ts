import type { Point, Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import type { VevaviRelation } from '../../../../shared/contracts/vevavi.js';
import { newCardGaps, newCardSize } from '../../../../shared/vevavi/new-card-gaps.js';
import type { NewCard } from '../../../../shared/vevavi/room-in-sight.js';
import type { CanvasCard } from './canvas-in-sight.js';
import { cardsInLines, type LineGaps } from './cards-in-lines.js';
import { boundsOf } from './rectangles.js';
import { type LayoutAxes, layoutAxes } from './vevavi-layout-coordinates.js';

/** Four written cards. More could not be read without coming closer. */
const rowWidth = 1_200;
const columnHeight = rowWidth;
export const resultsInRow = 4;

/** The place to the right of everything or, once that makes a row too long to be read, where the next row goes on. */
export function inReadingOrder(cards: readonly Rectangle[]): Point {
  const bounds = boundsOf(cards);
  const beside = behind(bounds, layoutAxes.horizontal);
  if (beside.x + newCardSize.width <= bounds.x + rowWidth) return beside;
  const top = cards.reduce((lowest, { y }) => Math.max(lowest, y), -Infinity);
  const lastRow = boundsOf(cards.filter(({ y, height }) => y + height > top));
  const next = { x: lastRow.x + lastRow.width + newCardGaps.beside, y: top };
  const hasRoom = next.x + newCardSize.width <= bounds.x + Math.max(rowWidth, bounds.width);
  return top > bounds.y && hasRoom ? next : behind(bounds, layoutAxes.vertical);
}

/**
 * First the place after what was made from just the same sources, so that variants form columns, or else to the right of
 * these. Then their other sides. A picture is no variant of the text that follows its source.
 */
export function besideSources(
  cards: readonly CanvasCard[],
  sourceIds: ReadonlySet<string>,
  relations: readonly VevaviRelation[],
  card: NewCard,
): [Point, ...Point[]] {
  const feeding = new Map<string, Set<string>>();
  for (const { source, target } of relations) {
    feeding.set(target, (feeding.get(target) ?? new Set()).add(source));
  }
  const variants = cards.filter(
    ({ id, isText = false }) => isText === (card.isText ?? false) && haveSameMembers(feeding.get(id), sourceIds),
  );
  const sides = sidesOf(
    cards.filter(({ id }) => sourceIds.has(id)),
    card,
  );
  return variants.length > 0 ? [inColumns(variants), ...sides] : sides;
}

/** The place below the last of these cards, or beside all of them once nobody could see that column at a glance. */
function inColumns(cards: readonly Rectangle[]): Point {
  const bounds = boundsOf(cards);
  const lastX = cards.reduce((furthest, { x }) => Math.max(furthest, x), -Infinity);
  const below = behind(boundsOf(cards.filter(({ x, width }) => x + width > lastX)), layoutAxes.vertical);
  return below.y + newCardSize.height <= bounds.y + columnHeight ? below : behind(bounds, layoutAxes.horizontal);
}

/** The places to the right of these cards, below, to the left and above. */
export function sidesOf(cards: readonly Rectangle[], { width, height }: Size): [Point, ...Point[]] {
  const bounds = boundsOf(cards);
  const right = behind(bounds, layoutAxes.horizontal);
  const level = Math.round(cards.reduce((sum, { y }) => sum + y, 0) / cards.length);
  return [
    // At the edge of the canvas it begins a new line.
    right.y === bounds.y ? { x: right.x, y: level } : right,
    behind(bounds, layoutAxes.vertical),
    { x: bounds.x - width - newCardGaps.beside, y: bounds.y },
    { x: bounds.x, y: bounds.y - height - newCardGaps.below },
  ];
}

export function inRows(sizes: readonly Size[], start: Point, rowLength: number, gaps = newCardGaps): Rectangle[] {
  const rows: Size[][] = [];
  for (let first = 0; first < sizes.length; first += rowLength) rows.push(sizes.slice(first, first + rowLength));
  return inGivenRows(rows, start, gaps);
}

export function inGivenRows(rows: readonly (readonly Size[])[], start: Point, gaps = newCardGaps): Rectangle[] {
  const cards = rows.map((row) => {
    const sizes = row.map((size) => [{ ...start, ...size }]);
    return cardsInLines(sizes, start, layoutAxes.horizontal, gapsAlong(layoutAxes.horizontal, gaps));
  });
  return cardsInLines(cards, start, layoutAxes.vertical, gapsAlong(layoutAxes.vertical, gaps));
}

/** The next place in the line that these cards form, or the first one of the next line where the canvas ends. */
export function behind(cards: Rectangle, axes: LayoutAxes): Point {
  const next = { x: 0, y: 0, width: 0, height: 0 };
  // Whoever lays a card there has its size.
  const { x, y } = cardsInLines([[cards], [next]], cards, axes, gapsAlong(axes))[1]!;
  return { x, y };
}

function gapsAlong({ along }: LayoutAxes, { beside, below } = newCardGaps): LineGaps {
  return along === 'x' ? { inLine: beside, betweenLines: below } : { inLine: below, betweenLines: beside };
}

function haveSameMembers(one: ReadonlySet<string> | undefined, other: ReadonlySet<string>): boolean {
  return one?.size === other.size && [...one].every((member) => other.has(member));
}
