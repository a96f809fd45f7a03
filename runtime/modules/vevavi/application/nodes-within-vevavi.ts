import { isContentNode } from '../../../../shared/contracts/is-content-node.js';
import type { NewVevaviNode, VevaviDocumentNode } from '../domain/vevavi-document.js';
import { positionsWithinVevavi } from '../layout/vevavi-fragment-placement.js';
import { nodeBounds } from './node-bounds.js';

/**
 * New nodes, as they were placed, for a canvas with these active ones. At its edge they would all be put on one another,
 * so there each goes to a free place.
 */
export function nodesWithinVevavi(
  nodes: readonly NewVevaviNode[],
  active: readonly VevaviDocumentNode[],
): NewVevaviNode[] {
  const positions = positionsWithinVevavi(nodes.map(nodeBounds), () => active.filter(isContentNode).map(nodeBounds));
  return nodes.map((node, index) => ({ ...node, ...positions[index]! }));
}
