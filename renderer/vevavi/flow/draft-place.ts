import type { Point } from '../../../shared/contracts/foundation.js';
import { DRAFT_NODE_CARD_SIZE } from '../../../shared/vevavi/vevavi-node-geometry.js';

/** Where a new card has to be put for the point to lie in its middle. */
export function draftPlaceAround({ x, y }: Point): Point {
  const half = DRAFT_NODE_CARD_SIZE / 2;
  return { x: Math.round(x - half), y: Math.round(y - half) };
}
