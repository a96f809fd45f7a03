import type { Point, Size } from '../../../../shared/contracts/foundation.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import type { CanvasInSight } from './canvas-in-sight.js';
import { boundsOf, overlapOf } from './rectangles.js';

/**
 * Where a card lies once it has its content. A draft mostly gets another size by that, and then keeps the edge that faces its
 * sources, unless it would grow over another card.
 */
export function placeOfFilled(
  canvas: CanvasInSight,
  { node, size, sourceNodeIds }: { node: VevaviDocumentNode; size: Size; sourceNodeIds: readonly string[] },
): Point {
  const { x, y, width, height } = canvas.boundsOf(node);
  const sources = canvas.nodes.filter(({ id }) => id !== node.id && sourceNodeIds.includes(id));
  if (!node.data.draft || sources.length === 0) return { x, y };
  const source = boundsOf(sources.map((other) => canvas.boundsOf(other)));
  const place = {
    x: source.x >= x + width ? x + width - size.width : x,
    y: source.y >= y + height ? y + height - size.height : y,
  };
  const others = canvas.without(node.id).taken(node.groupId);
  return others.some((other) => overlapOf(other, { ...place, ...size }) > 0) ? { x, y } : place;
}
