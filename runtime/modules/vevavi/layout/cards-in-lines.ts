import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import { farthestCoordinate } from '../domain/vevavi-position.js';
import { boundsOf } from './rectangles.js';
import type { LayoutAxes } from './vevavi-layout-coordinates.js';

export interface LineGaps {
  /** The gap between blocks that follow one another. */
  inLine: number;
  betweenLines: number;
}

/**
 * Puts blocks of cards one behind the other, as words are written: where a line would leave the canvas, the next one
 * begins beside it, level with the start. The cards of a block keep their places towards one another.
 */
export function cardsInLines<Card extends Rectangle>(
  blocks: readonly (readonly Card[])[],
  start: Point,
  { along, across, length, breadth }: LayoutAxes,
  { inLine, betweenLines }: LineGaps,
): Card[] {
  const placed: Card[] = [];
  let next = { x: start.x, y: start.y };
  let lineEnd = start[across];
  for (const cards of blocks) {
    const block = boundsOf(cards);
    // Cards may reach over the edge of the canvas. Their corners may not.
    const lastCorner = cards.reduce((last, card) => Math.max(last, card[along] - block[along]), 0);
    if (next[along] > start[along] && next[along] + lastCorner > farthestCoordinate) {
      next = { ...next, [along]: start[along], [across]: lineEnd + betweenLines };
    }
    for (const card of cards) {
      placed.push({ ...card, x: next.x + (card.x - block.x), y: next.y + (card.y - block.y) });
    }
    lineEnd = Math.max(lineEnd, next[across] + block[breadth]);
    next = { ...next, [along]: next[along] + block[length] + inLine };
  }
  return placed;
}
