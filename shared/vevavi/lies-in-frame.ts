import type { Rectangle } from '../contracts/foundation.js';

/** A card belongs to the group in whose frame its middle lies, even where it sticks out of that. */
export function liesInFrame(card: Readonly<Rectangle>, frame: Readonly<Rectangle>): boolean {
  const [x, y] = [card.x + card.width / 2 - frame.x, card.y + card.height / 2 - frame.y];
  return x >= 0 && x <= frame.width && y >= 0 && y <= frame.height;
}
