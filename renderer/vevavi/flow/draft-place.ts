import type { Point, Size } from '../../../shared/contracts/foundation.js';
import { newCardGaps } from '../../../shared/vevavi/new-card-gaps.js';
import { DRAFT_NODE_CARD_SIZE } from '../../../shared/vevavi/vevavi-node-geometry.js';
import { writtenCardSize } from './expected-card.js';

/** A card that was put down on purpose may stand nearer, but not so near that handles and titles touch. */
const leastGap = 40;

/** Where a new card has to be put for the point to lie in its middle. */
export function draftPlaceAround({ x, y }: Point): Point {
  const half = DRAFT_NODE_CARD_SIZE / 2;
  return { x: Math.round(x - half), y: Math.round(y - half) };
}

/** The wished place or, when cards lie there, the next one to their right: a new card must not hide another. */
export function freeDraftPlace({ x: wished, y }: Point, cards: readonly (Point & Size)[]): Point {
  const { width: writtenWidth } = writtenCardSize;
  const row = cards.filter(
    (card) => card.y < y + DRAFT_NODE_CARD_SIZE + leastGap && y < card.y + card.height + leastGap,
  );
  let x = wished;
  for (const card of row.sort((one, other) => one.x - other.x)) {
    // A draft grows when somebody writes in it.
    const end = card.x + Math.max(card.width, writtenWidth);
    if (card.x < x + writtenWidth + leastGap && x < end + leastGap) x = Math.ceil(end) + newCardGaps.beside;
  }
  return { x, y };
}
