import type { ProjectedNode } from '../context/projected-node.js';
import { deepEqualIgnoringFunctions } from './deep-equal.js';
import { keepList } from './keep-list.js';

/**
 * The nodes of the graph view after a new projection. The view writes into its nodes where it drags and measures them,
 * so it keeps its own; one that the projection did not change stays the same object and is not drawn again.
 */
export function reconcileNodes(projectedNodes: ProjectedNode[], viewNodes: ProjectedNode[]): ProjectedNode[] {
  const known = new Map(viewNodes.map((node) => [node.id, node]));
  const next = projectedNodes.map((projected) => {
    const shown = known.get(projected.id);
    if (!shown) return projected;
    return isUpToDate(shown, projected) ? shown : { ...shown, ...projected, ...heldByGesture(shown) };
  });
  return keepList(next, viewNodes);
}

/** Whether the card is shown as projected. Only what the projection names counts: the view has added its own. */
function isUpToDate(shown: ProjectedNode, projected: ProjectedNode): boolean {
  for (const key in projected) {
    const name = key as keyof ProjectedNode;
    if (!deepEqualIgnoringFunctions(shown[name], projected[name])) return false;
  }
  return true;
}

/** A card stays under the hand that drags or resizes it, whatever arrives meanwhile. */
function heldByGesture(node: ProjectedNode): Partial<ProjectedNode> {
  const { position, width, height, dragging, resizing } = node;
  return dragging || resizing ? { position, width, height, dragging, resizing } : {};
}
