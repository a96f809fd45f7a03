import type { Rectangle } from '../contracts/foundation.js';

/** A card belongs to the group in whose frame its middle lies, even where it sticks out of that. */
export function liesInFrame(card: Readonly<Rectangle>, frame: Readonly<Rectangle>): boolean {
  const [x, y] = [card.x + card.width / 2 - frame.x, card.y + card.height / 2 - frame.y];
  return x >= 0 && x <= frame.width && y >= 0 && y <= frame.height;
}

/**
 * A card leaves its group when it is moved so that its middle leaves the frame. As long as it touches that, it stays if it lay
 * farther out already, as a text does that has got more lines, or if the middle of all that is moved together stays.
 */
export function staysInFrame(
  before: { card: Readonly<Rectangle>; frame: Readonly<Rectangle> },
  card: Readonly<Rectangle>,
  frame: Readonly<Rectangle>,
  together = card,
): boolean {
  if (liesInFrame(card, frame)) return true;
  return touches(card, frame) && (!liesInFrame(before.card, before.frame) || liesInFrame(together, frame));
}

const touches = (card: Readonly<Rectangle>, frame: Readonly<Rectangle>): boolean =>
  card.x <= frame.x + frame.width &&
  frame.x <= card.x + card.width &&
  card.y <= frame.y + frame.height &&
  frame.y <= card.y + card.height;
