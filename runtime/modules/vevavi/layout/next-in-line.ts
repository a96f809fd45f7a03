import type { Point, Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import { newCardGaps } from '../../../../shared/vevavi/new-card-gaps.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import type { CanvasCard, CanvasInSight } from './canvas-in-sight.js';
import { resultsInRow } from './places-in-order.js';
import { boundsOf, overlapOf } from './rectangles.js';
import { placementGap } from './vevavi-fragment-placement.js';

/**
 * Where the next card goes of those that come one after the other: exactly in line with the ones before, as one reads them. The
 * first row ends with the view or at another card, and all others are as long. Nothing where others lie in the way.
 */
export function nextInLine(canvas: CanvasInSight, before: readonly CanvasCard[], size: Size): Point | undefined {
  const rows = rowsOf(before.map((card) => asItIsNow(canvas, card)));
  const [first, last] = [rows[0], rows.at(-1)];
  if (!first || !last) return undefined;
  const taken = new RectangleGrid(canvas.taken(), placementGap);
  const isFree = (place: Point) => taken.isFree({ ...place, ...size });
  const isSeen = (place: Point) =>
    !canvas.view || overlapOf({ ...place, ...size }, canvas.view) > 0.99 * size.width * size.height;

  const end = boundsOf(last);
  const column = first[last.length]?.x ?? 0;
  const right = end.x + end.width;
  const beside = { x: column >= right + placementGap ? column : right + newCardGaps.beside, y: last[0]!.y };
  const below = { x: first[0]!.x, y: end.y + end.height + newCardGaps.below };
  const isFirstRow = rows.length === 1;
  const hasRoomInRow = last.length < (isFirstRow ? resultsInRow : first.length);
  const free = (hasRoomInRow ? [beside, below] : [below]).filter(isFree);
  return free.find(isSeen) ?? (isFirstRow ? free.at(-1) : free[0]);
}

/** A card that somebody has moved since leaves its place in the line empty. */
function asItIsNow(canvas: CanvasInSight, card: CanvasCard): Rectangle {
  const now = canvas.cards.find(({ id }) => id === card.id);
  return now?.x === card.x && now.y === card.y ? now : card;
}

function rowsOf(cards: readonly Rectangle[]): Rectangle[][] {
  const rows: Rectangle[][] = [];
  for (const card of cards) {
    const last = rows.at(-1);
    if (last && last[0]!.y === card.y) last.push(card);
    else rows.push([card]);
  }
  return rows;
}
