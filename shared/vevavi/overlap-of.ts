import type { Rectangle } from '../contracts/foundation.js';

/** How much rectangles that touch may seem to overlap, when pixels have fractions. */
const roundingError = 1e-6;

/** The area that both cover: 0 when they only touch. */
export function overlapOf(one: Readonly<Rectangle>, other: Readonly<Rectangle>): number {
  const width = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x);
  const height = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y);
  return width > roundingError && height > roundingError ? width * height : 0;
}
