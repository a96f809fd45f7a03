import type { DrawnEdge } from '../../context/projected-node.js';
import type { FlowStores } from './placed-cards.js';

/** All in one stroke. From far away a straight line and the curve of an edge look the same. */
export function paintEdges(
  surface: CanvasRenderingContext2D,
  edges: DrawnEdge[],
  { nodesStore }: FlowStores,
  color: string,
): void {
  const { nodeLookup } = nodesStore.getState();
  surface.beginPath();
  for (const { source, target } of edges) {
    const from = nodeLookup.get(source);
    const to = nodeLookup.get(target);
    if (!from || !to) continue;
    const { x, y } = from.internals.positionAbsolute;
    const end = to.internals.positionAbsolute;
    surface.moveTo(x + (from.measured.width ?? 0), y + (from.measured.height ?? 0) / 2);
    surface.lineTo(end.x, end.y + (to.measured.height ?? 0) / 2);
  }
  surface.strokeStyle = color;
  surface.lineWidth = 1.4;
  surface.stroke();
}
