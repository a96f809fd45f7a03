import type { Point } from '../../../shared/contracts/foundation.js';

/** Where the pointer is, or the finger that has just moved or left. */
export function clientPointOf(event: MouseEvent | TouchEvent): Point {
  const { clientX: x, clientY: y } =
    'changedTouches' in event ? (event.changedTouches[0] ?? { clientX: 0, clientY: 0 }) : event;
  return { x, y };
}
