import type { VevaviRelation } from '../../../../shared/contracts/vevavi.js';
import { relationsBySource } from '../domain/relation-graph.js';

/** The ids in parts that no edge connects. Edges that lead elsewhere do not count. */
export function graphComponents(nodeIds: readonly string[], edges: readonly VevaviRelation[]): string[][] {
  const inner = edgesAmong(nodeIds, edges);
  const neighbours = relationsBySource([...inner, ...inner.map(reversed)]);
  const left = new Set(nodeIds);
  const components: string[][] = [];
  for (const nodeId of nodeIds) {
    if (!left.delete(nodeId)) continue;
    const component = [nodeId];
    // The list grows while it is walked.
    for (const member of component) {
      for (const { target } of neighbours.get(member) ?? []) if (left.delete(target)) component.push(target);
    }
    components.push(component);
  }
  return components;
}

function edgesAmong(nodeIds: readonly string[], edges: readonly VevaviRelation[]): VevaviRelation[] {
  const known = new Set(nodeIds);
  return edges.filter(({ source, target }) => known.has(source) && known.has(target));
}

function reversed({ source, target }: VevaviRelation): VevaviRelation {
  return { source: target, target: source };
}

/**
 * The depth of each node, the length of the longest way that leads to it. The nodes of a cycle share one, so an edge
 * within a cycle adds nothing.
 */
export function componentDepths(nodeIds: readonly string[], edges: readonly VevaviRelation[]): Map<string, number> {
  const inner = edgesAmong(nodeIds, edges);
  const incoming = relationsBySource(inner.map(reversed));
  const depths = new Map<string, number>();
  // In this order, whatever leads to a node from outside its cycle has its depth already. What leads to it and has none
  // is on the cycle.
  for (const nodeId of finishOrder(nodeIds, inner).reverse()) {
    if (depths.has(nodeId)) continue;
    const cycle = new Set([nodeId]);
    let depth = 0;
    for (const member of cycle) {
      for (const { target: previous } of incoming.get(member) ?? []) {
        const previousDepth = depths.get(previous);
        if (previousDepth === undefined) cycle.add(previous);
        else depth = Math.max(depth, previousDepth + 1);
      }
    }
    for (const member of cycle) depths.set(member, depth);
  }
  return depths;
}

/** The order in which a depth-first search leaves the nodes. Not recursive: a chain may be thousands of nodes long. */
function finishOrder(nodeIds: readonly string[], edges: readonly VevaviRelation[]): string[] {
  const outgoing = relationsBySource(edges);
  const finished: string[] = [];
  const entered = new Set<string>();
  for (const start of nodeIds) {
    const path: { nodeId: string; ahead: Iterator<VevaviRelation> }[] = [];
    const enter = (nodeId: string) => {
      if (entered.has(nodeId)) return;
      entered.add(nodeId);
      path.push({ nodeId, ahead: (outgoing.get(nodeId) ?? []).values() });
    };
    enter(start);
    for (let last = path.at(-1); last; last = path.at(-1)) {
      const next = last.ahead.next();
      if (!next.done) enter(next.value.target);
      else {
        finished.push(last.nodeId);
        path.pop();
      }
    }
  }
  return finished;
}
