import type { Point } from '../../../../shared/contracts/foundation.js';
import { isContentNode } from '../../../../shared/contracts/is-content-node.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { RectangleGrid } from '../layout/rectangle-grid.js';
import { nearestFreePosition, placementGap } from '../layout/vevavi-fragment-placement.js';
import { nodeBounds } from './node-bounds.js';

/** Where nodes go that come back, by id: close to where they were, and clear of the other cards and of one another. */
export function restoredPositions(
  active: readonly VevaviDocumentNode[],
  restored: readonly VevaviDocumentNode[],
): ReadonlyMap<string, Point> {
  const cards = active.filter(isContentNode);
  const occupied = new RectangleGrid(cards.map(nodeBounds), placementGap);
  const hasMembers = ({ id, kind }: VevaviDocumentNode) =>
    kind === 'group' && [active, restored].some((nodes) => nodes.some(({ groupId }) => groupId === id));
  const positions = new Map<string, Point>();
  for (const node of restored) {
    const { id, x, y } = node;
    // A frame belongs around its members: in a free place beside them, it would have to grow over both.
    if (hasMembers(node)) {
      positions.set(id, { x, y });
      continue;
    }
    const bounds = nodeBounds(node);
    const position = nearestFreePosition(bounds, bounds, occupied, placementGap);
    positions.set(id, position);
    if (isContentNode(node)) occupied.set(cards.length + positions.size, { ...bounds, ...position });
  }
  return positions;
}
