import type { Size } from '../../../shared/contracts/foundation.js';

/** The longest side that masks may have, and pictures that a service is to extend. The reason that pages give names it, too. */
export const longestServiceSide = 4_096;

export const isTooLargeForService = ({ width = 0, height = 0 }: Partial<Size> = {}): boolean =>
  Math.max(width, height) > longestServiceSide;
