import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import { boundsOf, grownBy } from '../../../../shared/vevavi/bounds-of.js';
import { overlapOf } from '../../../../shared/vevavi/overlap-of.js';

export { boundsOf, grownBy, overlapOf };

export const middleOf = ({ x, y, width, height }: Rectangle): Point => ({ x: x + width / 2, y: y + height / 2 });

/** What lies in both, without width or height where they only touch or lie apart. */
export function commonOf(one: Rectangle, other: Rectangle): Rectangle {
  const [x, y] = [Math.max(one.x, other.x), Math.max(one.y, other.y)];
  const right = Math.min(one.x + one.width, other.x + other.width);
  const bottom = Math.min(one.y + one.height, other.y + other.height);
  return { x, y, width: Math.max(0, right - x), height: Math.max(0, bottom - y) };
}

/** The cards together, with the corner of all of them at the place. */
export function movedTo<Card extends Rectangle>(place: Point, cards: readonly Card[]): Card[] {
  const block = boundsOf(cards);
  return cards.map((card) => ({ ...card, x: card.x - block.x + place.x, y: card.y - block.y + place.y }));
}

export function movedAround(middle: Point, cards: readonly Rectangle[]): Rectangle[] {
  const { width, height } = boundsOf(cards);
  return movedTo({ x: middle.x - width / 2, y: middle.y - height / 2 }, cards);
}
