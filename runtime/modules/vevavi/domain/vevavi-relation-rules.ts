import type { VevaviEdge, VevaviRelation } from '../../../../shared/contracts/vevavi.js';
import { DomainError } from '../../../kernel/domain-error.js';
import { addRelation, isReachable, relationKey, relationsBySource } from './relation-graph.js';
import { activeNode, requireNodes, type VevaviDocumentState } from './vevavi-document-state.js';

/** Pairs that are connected already are skipped. */
export function connectRelations(
  state: VevaviDocumentState,
  relations: readonly VevaviRelation[],
): { additions: readonly VevaviRelation[] } {
  const requested = distinctRelations(relations);
  const endpointIds = [...new Set(requested.flatMap(({ source, target }) => [source, target]))];
  const endpoints = requireNodes(endpointIds, (nodeId) => activeNode(state, nodeId));
  if (endpoints.some((node) => node.kind === 'group')) {
    throw new Error(
      'Groups are spatial containers and cannot be provenance relation endpoints; connect their member Nodes instead',
    );
  }
  if (requested.some(({ source, target }) => source === target)) {
    throw new Error('A Vevavi Node cannot connect to itself');
  }
  const additions = requested.filter((relation) => !state.edgesByRelation.has(relationKey(relation)));
  refuseCycles(state.edges, additions);
  return { additions };
}

/** Edges of nodes in the trash count too: the nodes may come back. */
function refuseCycles(edges: readonly VevaviRelation[], additions: readonly VevaviRelation[]): void {
  const bySource = relationsBySource(edges);
  for (const addition of additions) {
    const { source, target } = addition;
    if (isReachable(target, source, bySource)) {
      throw new DomainError(
        'vevavi_dependency_cycle',
        `Connecting ${source} → ${target} would create a dependency cycle`,
      );
    }
    addRelation(bySource, addition);
  }
}

/** Asks nothing of the nodes, so that no edge is left that cannot be removed. */
export function disconnectRelations(
  state: VevaviDocumentState,
  relations: readonly VevaviRelation[],
): { removals: readonly VevaviEdge[] } {
  return {
    removals: distinctRelations(relations).flatMap(
      (relation) => state.edgesByRelation.get(relationKey(relation)) ?? [],
    ),
  };
}

/**
 * The relations that lead to a node, when its sources are to stand in this order; those not named come last. A source that
 * leads there through an agent's work gets a relation of its own.
 */
export function orderSources(
  { edges }: VevaviDocumentState,
  target: string,
  sources: readonly string[],
): { ordered: readonly VevaviRelation[] } {
  const known = edges.filter((edge) => edge.target === target).map(({ source }) => source);
  const bySource = relationsBySource(edges);
  const leading = sources.filter((source) => source !== target && isReachable(source, target, bySource));
  const wanted = [...new Set([...leading, ...known])];
  return { ordered: wanted.join() === known.join() ? [] : wanted.map((source) => ({ source, target })) };
}

function distinctRelations(relations: readonly VevaviRelation[]): VevaviRelation[] {
  const distinct = new Map<string, VevaviRelation>();
  for (const { source, target } of relations) {
    const relation = { source: source.trim(), target: target.trim() };
    distinct.set(relationKey(relation), relation);
  }
  return [...distinct.values()];
}
