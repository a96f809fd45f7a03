import { isContentNode } from '../../../shared/contracts/is-content-node.js';
import type { ActiveVevavi } from '../../../shared/contracts/vevavi.js';
import { projectVevaviContentEdges } from '../vevavi/domain/project-vevavi-content-edges.js';

/**
 * The canvas as pages show it, of one that was read with all its nodes: groups first, so that they lie below their
 * members, and no cards of agent work.
 */
export function shownVevavi(vevavi: ActiveVevavi): ActiveVevavi {
  const { nodes, trash, edges } = vevavi;
  const content = nodes.filter(isContentNode);
  return {
    ...vevavi,
    nodeCount: content.length,
    nodes: [...nodes.filter(({ kind }) => kind === 'group'), ...content],
    trash: trash.filter(isContentNode),
    edges: projectVevaviContentEdges(nodes, edges),
  };
}
