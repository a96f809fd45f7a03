import type { Point, Rectangle } from '../../../shared/contracts/foundation.js';

export const minimapSize = { width: 220, height: 132 } as const;

const margin = 8;

/** The part of the canvas that the minimap shows: where its upper left corner lies, and what one pixel stands for. */
export interface MinimapArea extends Point {
  unit: number;
}

/** All the cards and what the user sees, with a margin. */
export function minimapArea(view: Rectangle, cards: readonly Rectangle[]): MinimapArea {
  let [left, top, right, bottom] = [view.x, view.y, view.x + view.width, view.y + view.height];
  for (const { x, y, width, height } of cards) {
    left = Math.min(left, x);
    top = Math.min(top, y);
    right = Math.max(right, x + width);
    bottom = Math.max(bottom, y + height);
  }
  const { width, height } = minimapSize;
  const unit = Math.max((right - left) / (width - 2 * margin), (bottom - top) / (height - 2 * margin));
  return { x: (left + right - width * unit) / 2, y: (top + bottom - height * unit) / 2, unit };
}

export function pointOnVevavi({ x, y, unit }: MinimapArea, onMinimap: Point): Point {
  return { x: x + onMinimap.x * unit, y: y + onMinimap.y * unit };
}
