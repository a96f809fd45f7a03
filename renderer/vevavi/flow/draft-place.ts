import type { Point, Size } from '../../../shared/contracts/foundation.js';
import { DRAFT_NODE_CARD_SIZE, IMPORTED_ASSET_NODE_GAP } from '../../../shared/vevavi/vevavi-node-geometry.js';

/** Where a new card has to be put for the point to lie in its middle. */
export function draftPlaceAround({ x, y }: Point): Point {
  const half = DRAFT_NODE_CARD_SIZE / 2;
  return { x: Math.round(x - half), y: Math.round(y - half) };
}

/** The wished place or, when cards lie there, the next one to their right: a new card must not hide another. */
export function freeDraftPlace({ x: wished, y }: Point, cards: readonly (Point & Size)[]): Point {
  const row = cards.filter((card) => card.y < y + DRAFT_NODE_CARD_SIZE && y < card.y + card.height);
  let x = wished;
  for (const card of row.sort((one, other) => one.x - other.x)) {
    const end = card.x + card.width;
    if (card.x < x + DRAFT_NODE_CARD_SIZE && x < end) x = Math.ceil(end) + IMPORTED_ASSET_NODE_GAP;
  }
  return { x, y };
}
