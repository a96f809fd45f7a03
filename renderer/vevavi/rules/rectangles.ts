import type { Point, Rectangle, Size } from '../../../shared/contracts/foundation.js';
import type { VevaviViewport } from '../../../shared/contracts/vevavi.js';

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

/** Where the graph view has a card on the canvas. */
export function placeOf(card: { internals: { positionAbsolute: Point }; measured: Partial<Size> }): Rectangle {
  return { width: 0, height: 0, ...card.measured, ...card.internals.positionAbsolute };
}

/** What a part of the canvas takes on the screen. */
export function onScreen(part: Rectangle, { x, y, zoom }: VevaviViewport): Rectangle {
  return { x: part.x * zoom + x, y: part.y * zoom + y, width: part.width * zoom, height: part.height * zoom };
}

/** What a part of the screen shows of the canvas. */
export function onCanvas({ x, y, width, height }: Rectangle, view: VevaviViewport): Rectangle {
  const { zoom } = view;
  return { x: (x - view.x) / zoom, y: (y - view.y) / zoom, width: width / zoom, height: height / zoom };
}

/** How much of the first lies under the other, from 0 to 1. */
export function coveredShare(one: Rectangle, other: Rectangle): number {
  const width = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x);
  const height = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y);
  return (Math.max(0, width) * Math.max(0, height)) / (one.width * one.height || 1);
}
