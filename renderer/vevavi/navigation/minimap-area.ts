import { getViewportForBounds } from '@xyflow/react';
import type { Rectangle } from '../../../shared/contracts/foundation.js';
import type { VevaviViewport } from '../../../shared/contracts/vevavi.js';
import { boundsOf } from '../../../shared/vevavi/bounds-of.js';

export const minimapSize = { width: 220, height: 132 } as const;

const margin = 8;

/** The view that the minimap has: of all the cards and what the user sees, with a margin. */
export function minimapArea(view: Rectangle, cards: readonly Rectangle[]): VevaviViewport {
  const { width, height } = minimapSize;
  return getViewportForBounds(boundsOf([view, ...cards]), width, height, 0, Infinity, margin);
}
