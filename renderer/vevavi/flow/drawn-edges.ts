import type { DrawnEdge } from '../context/projected-node.js';
import { vevaviHandleIds } from '../node/node-handles.js';
import type { DisplayEdge } from '../rules/collapsed-group-proxy-edges.js';
import { withoutEnglishRole } from '../rules/without-english-role.js';
import { deepEqualIgnoringFunctions as isSame } from './deep-equal.js';
import { keepList } from './keep-list.js';

/**
 * The edges as the graph view gets them. How each looks is in its classes, and the style sheet fades all others while
 * cards are selected: so a new selection changes only the edges at its cards. Unchanged edges keep their object.
 */
export function drawnEdges(
  displayEdges: DisplayEdge[],
  selectedNodeIds: string[],
  selectedEdgeIds: string[],
  { previous = [], titleOf = () => '' }: { previous?: DrawnEdge[]; titleOf?(nodeId: string): string } = {},
): DrawnEdge[] {
  const known = new Map(previous.map((edge) => [edge.id, edge]));
  const selectedNodes = new Set(selectedNodeIds);
  const selectedEdges = new Set(selectedEdgeIds);
  const drawn = displayEdges.map((edge): DrawnEdge => {
    const { id, source, target, proxy, originalEdgeIds } = edge;
    const related = selectedNodes.has(source) || selectedNodes.has(target);
    const next: DrawnEdge = {
      id,
      source,
      target,
      sourceHandle: vevaviHandleIds.output,
      targetHandle: vevaviHandleIds.input,
      selected: selectedEdges.has(id),
      className: [related && 'vevavi-edge--flowing', proxy && 'vevavi-edge--proxy'].filter(Boolean).join(' '),
      ariaLabel: `${titleOf(source)} → ${titleOf(target)}`,
      domAttributes: withoutEnglishRole,
      data: { originalEdgeIds },
    };
    const before = known.get(id);
    return before && isSame(before, next) ? before : next;
  });
  return keepList(drawn, previous);
}
