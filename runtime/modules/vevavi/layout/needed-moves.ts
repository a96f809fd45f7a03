import type { VevaviNode, VevaviNodeMove } from '../../../../shared/contracts/vevavi.js';

/** The positions of a layout at which nodes do not stand already. */
export function neededMoves(
  nodes: readonly Pick<VevaviNode, 'id' | 'position'>[],
  positions: readonly VevaviNodeMove[],
): VevaviNodeMove[] {
  const present = new Map(nodes.map(({ id, position }) => [id, position]));
  return positions.filter(({ nodeId, x, y }) => {
    const position = present.get(nodeId);
    return !position || Math.round(position.x) !== x || Math.round(position.y) !== y;
  });
}
