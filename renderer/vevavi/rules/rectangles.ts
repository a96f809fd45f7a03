import type { Point, Rectangle } from '../../../shared/contracts/foundation.js';

export function isInside({ x, y, width, height }: Rectangle, point: Point, tolerance = 0): boolean {
  return (
    point.x >= x - tolerance &&
    point.x <= x + width + tolerance &&
    point.y >= y - tolerance &&
    point.y <= y + height + tolerance
  );
}

/** Whether they lie over each other, or closer together than the gap. */
export function overlaps(one: Rectangle, other: Rectangle, gap = 0): boolean {
  return (
    one.x < other.x + other.width + gap &&
    other.x < one.x + one.width + gap &&
    one.y < other.y + other.height + gap &&
    other.y < one.y + one.height + gap
  );
}
