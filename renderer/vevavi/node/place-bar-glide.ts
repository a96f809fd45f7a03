import type { Point } from '../../../shared/contracts/foundation.js';
import { prefersReducedMotion } from '../../app/ui/use-prefers-reduced-motion.js';

/** Lets what has taken a better place at its card be seen on its way there. */
export function glide(element: HTMLElement | null, from: Point, to: Point): void {
  const [x, y] = [from.x - to.x, from.y - to.y];
  if ((x || y) && !prefersReducedMotion()) {
    element?.animate({ translate: [`${x}px ${y}px`, '0 0'] }, { duration: 150, easing: 'ease-out' });
  }
}
