import type { Rectangle } from '../../../../shared/contracts/foundation.js';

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

/** The smallest box around all of them. */
export function boundsOf(rectangles: Iterable<Rectangle>): Rectangle {
  // A loop: spreading thousands of numbers into Math.min can exhaust the stack.
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const { x, y, width, height } of rectangles) {
    left = Math.min(left, x);
    top = Math.min(top, y);
    right = Math.max(right, x + width);
    bottom = Math.max(bottom, y + height);
  }
  return left === Infinity
    ? { x: 0, y: 0, width: 0, height: 0 }
    : { x: left, y: top, width: right - left, height: bottom - top };
}
