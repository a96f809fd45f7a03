import type { DrawnEdge, ProjectedNode } from '../context/projected-node.js';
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
  {
    previous = [],
    titleOf = () => '',
    levels = noLevels,
  }: { previous?: DrawnEdge[]; titleOf?(nodeId: string): string; levels?: ReadonlyMap<string, number> } = {},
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
      // One that leaves a group ends at its frame: above that, it would take the clicks on cards beside it.
      zIndex: Math.min(levels.get(source) ?? 0, levels.get(target) ?? 0),
    };
    const before = known.get(id);
    return before && isSame(before, next) ? before : next;
  });
  return keepList(drawn, previous);
}

const noLevels: ReadonlyMap<string, number> = new Map();

/** Where edges lie at members of groups that cover cards: just above the ground. All others lie below every card. */
export function groundLevels(nodes: readonly ProjectedNode[]): ReadonlyMap<string, number> {
  const grounds = nodes.filter(({ className }) => className?.includes('is-over-cards'));
  if (grounds.length === 0) return noLevels;
  const levels = new Map(grounds.map(({ id, zIndex = 0 }) => [id, zIndex + 1]));
  return new Map(nodes.map(({ id, parentId = '' }) => [id, levels.get(parentId) ?? 0]));
}
