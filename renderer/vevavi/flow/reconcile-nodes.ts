import type { ProjectedNode } from '../context/projected-node.js';
import { deepEqualIgnoringFunctions } from './deep-equal.js';
import { entryFinder } from './entry-finder.js';
import { keepList } from './keep-list.js';

/** Cards as they were projected, and the nodes that then showed them in the same order. */
export interface ShownProjection {
  projectedNodes: readonly ProjectedNode[];
  nodes: readonly ProjectedNode[];
}

/**
 * The nodes of the graph view after a new projection. The view writes into its nodes where it drags and measures them,
 * so it keeps its own; one that the projection did not change stays the same object and is not drawn again. With the
 * `last` projection, only cards that differ from it are looked at.
 */
export function reconcileNodes(
  projectedNodes: ProjectedNode[],
  viewNodes: ProjectedNode[],
  last?: ShownProjection,
): ProjectedNode[] {
  const findShown = entryFinder(viewNodes);
  const next = projectedNodes.map((projected, index) => {
    const shown = findShown(projected.id, index);
    if (!shown) return projected;
    if (projected === last?.projectedNodes[index] && shown === last.nodes[index]) return shown;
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
