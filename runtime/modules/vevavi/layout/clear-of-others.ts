/*
 * Keeps a finished layout off cards that already stand on the canvas. If no position overlaps one,
 * the layout comes back unchanged; otherwise the whole block is shifted by one offset, so its
 * cards keep their arrangement.
 */
import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { RectangleGrid } from './rectangle-grid.js';
import { nearestFreePosition, placementGap } from './vevavi-fragment-placement.js';
import type { VevaviLayoutResult } from './vevavi-layout.js';
import { vevaviCard } from './vevavi-layout-coordinates.js';
import type { VevaviNodeSizes } from './vevavi-node-size.js';

/** Where one of the `nodes` would come to lie on others, all of them go together to the nearest free place. */
export function clearOfOthers(
  layout: VevaviLayoutResult,
  {
    nodes,
    others,
    measuredSizes,
  }: { nodes: readonly VevaviNode[]; others: readonly VevaviNode[]; measuredSizes?: VevaviNodeSizes },
): VevaviLayoutResult {
  const { positions, bounds } = layout;
  const standing = others.map((node) => vevaviCard(node, measuredSizes));
  const occupied = new RectangleGrid(standing);
  // Supplies the sizes, while the layout's positions replace the old coordinates below. Each
  // position therefore needs its node in `nodes`.
  const cards = new Map(nodes.map((node) => [node.id, vevaviCard(node, measuredSizes)]));
  if (positions.every((position) => occupied.isFree({ ...cards.get(position.nodeId)!, ...position }))) return layout;
  // The margin counts only in this search; a layout that is merely close to others stays put.
  const place = nearestFreePosition(bounds, bounds, new RectangleGrid(standing, placementGap), placementGap, {
    x: bounds.width,
    y: bounds.height,
  });
  // Bounds at (100, 50) with a place at (100, 400) move every card down by 350.
  const [right, down] = [place.x - bounds.x, place.y - bounds.y];
  const moved = positions.map(({ nodeId, x, y }) => ({ nodeId, x: x + right, y: y + down }));
  return { ...layout, positions: moved, bounds: { ...bounds, ...place } };
}
