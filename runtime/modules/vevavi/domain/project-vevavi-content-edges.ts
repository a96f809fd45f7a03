import { isContentNode } from '../../../../shared/contracts/is-content-node.js';
import type { VevaviEdge, VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { relationsBySource } from './relation-graph.js';

/**
 * The edges between cards with content. Where work on the canvas has a card of its own, its sources are connected
 * straight to its results.
 */
export function projectVevaviContentEdges(
  nodes: readonly Pick<VevaviNode, 'id' | 'kind'>[],
  edges: readonly VevaviEdge[],
): VevaviEdge[] {
  const kinds = new Map(nodes.map((node) => [node.id, node.kind]));
  const outgoing = relationsBySource(edges);
  const places = new Map(edges.map((edge, place) => [edge, place]));
  return nodes
    .filter(isContentNode)
    .flatMap(({ id }) => contentEdgesFrom(id, kinds, outgoing))
    .sort((one, other) => places.get(one.last)! - places.get(other.last)!)
    .map(({ edge }) => edge);
}

/** Breadth first, so that an edge of the source's own wins over a way through operations. */
function contentEdgesFrom(
  source: string,
  kinds: ReadonlyMap<string, VevaviNode['kind']>,
  outgoing: ReadonlyMap<string, readonly VevaviEdge[]>,
): { edge: VevaviEdge; last: VevaviEdge }[] {
  const found = new Map<string, { edge: VevaviEdge; last: VevaviEdge }>();
  const expanded = new Set([source]);
  // The set grows while it is walked.
  for (const nodeId of expanded) {
    for (const edge of outgoing.get(nodeId) ?? []) {
      const { target } = edge;
      const kind = kinds.get(target);
      if (kind === 'operation') expanded.add(target);
      else if (kind !== undefined && kind !== 'group' && target !== source && !found.has(target)) {
        const id = nodeId === source ? edge.id : `projected:${source}:${target}`;
        found.set(target, { edge: { id, source, target }, last: edge });
      }
    }
  }
  return [...found.values()];
}
