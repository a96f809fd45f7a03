import type { Rectangle } from '../contracts/foundation.js';

/** How much cards that touch may seem to overlap, when pixels have fractions. */
const roundingError = 1e-6;

/**
 * Whether a card lies on another one, as a title on a picture. Of two pictures that are about as large, none is the ground of
 * the other.
 */
export function liesOn(card: Readonly<Rectangle> & { isText?: boolean }, ground: Readonly<Rectangle>): boolean {
  return (
    card.width * card.height * (card.isText ? 1 : 2) < ground.width * ground.height &&
    Math.min(card.x + card.width, ground.x + ground.width) - Math.max(card.x, ground.x) > roundingError &&
    Math.min(card.y + card.height, ground.y + ground.height) - Math.max(card.y, ground.y) > roundingError
  );
}
