import type { Rectangle } from '../contracts/foundation.js';
import { overlapOf } from './overlap-of.js';

/**
 * Whether a card lies on another one, as a title on a picture. Of two pictures that are about as large, none is the ground of
 * the other.
 */
export function liesOn(card: Readonly<Rectangle> & { isText?: boolean }, ground: Readonly<Rectangle>): boolean {
  return card.width * card.height * (card.isText ? 1 : 2) < ground.width * ground.height && overlapOf(card, ground) > 0;
}
