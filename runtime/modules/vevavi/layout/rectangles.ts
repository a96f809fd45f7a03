import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { boundsOf } from '../../../../shared/vevavi/bounds-of.js';

export { boundsOf };

export function grownBy(margin: number, { x, y, width, height }: Rectangle): Rectangle {
  return { x: x - margin, y: y - margin, width: width + 2 * margin, height: height + 2 * margin };
}

/** How much rectangles that touch may seem to overlap, when pixels have fractions. */
const roundingError = 1e-6;

/** The area that both cover: 0 when they only touch. */
export function overlapOf(one: Rectangle, other: Rectangle): number {
  const width = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x);
  const height = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y);
  return width > roundingError && height > roundingError ? width * height : 0;
}
