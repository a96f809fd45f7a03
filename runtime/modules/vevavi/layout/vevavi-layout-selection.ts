import type { VevaviEdge, VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { graphComponents } from './vevavi-layout-layers.js';

export interface VevaviLayoutScope {
  /** `connected` takes what any chain of edges joins to the named nodes as well. */
  scope?: 'all' | 'connected' | 'nodes';
  /** A group stands for its members. */
  nodeIds?: readonly string[];
}

/** The nodes that a layout places, in document order. Groups are never among them: they follow their members. */
export function selectVevaviLayoutNodes(
  nodes: readonly VevaviNode[],
  edges: readonly VevaviEdge[],
  { scope = 'all', nodeIds = [] }: VevaviLayoutScope,
): VevaviNode[] {
  const candidates = nodes.filter((node) => node.kind !== 'group');
  if (scope === 'all') return candidates;
  const named = new Set(nodeIds);
  const groupIds = new Set(nodes.filter((node) => node.kind === 'group' && named.has(node.id)).map((node) => node.id));
  const requested = candidates.filter((node) => named.has(node.id) || (node.groupId && groupIds.has(node.groupId)));
  if (scope !== 'connected') return requested;
  const requestedIds = new Set(requested.map((node) => node.id));
  const components = graphComponents(
    candidates.map((node) => node.id),
    edges,
  );
  const connected = new Set(components.filter((ids) => ids.some((id) => requestedIds.has(id))).flat());
  return candidates.filter((node) => connected.has(node.id));
}
