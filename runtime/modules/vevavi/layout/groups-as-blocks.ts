import type { VevaviEdge, VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { listsByKey } from '../../../../shared/values/lists-by-key.js';
import { groupBounds } from './vevavi-group-frames.js';

/**
 * Prepares a layout that leaves groups as they are inside: each stands there for its members, as one card of its size.
 * `nodes` have the groups, `edges` connect content.
 */
export function groupsAsBlocks(
  nodes: readonly VevaviNode[],
  edges: readonly VevaviEdge[],
): { nodes: VevaviNode[]; edges: VevaviEdge[]; membersOf: ReadonlyMap<string, readonly string[]> } {
  const groups = new Set(nodes.filter(({ kind }) => kind === 'group').map(({ id }) => id));
  const blockOf = new Map<string, string>();
  for (const { id, kind, groupId } of nodes) {
    if (kind !== 'group' && groupId && groups.has(groupId)) blockOf.set(id, groupId);
  }
  const membersOf = listsByKey([...blockOf].map(([id, groupId]) => [groupId, id]));
  const placeIn = (id: string) => blockOf.get(id) ?? id;
  return {
    nodes: nodes.flatMap((node) => (membersOf.has(node.id) ? blockFor(node) : blockOf.has(node.id) ? [] : node)),
    edges: edges
      .map((edge) => ({ ...edge, source: placeIn(edge.source), target: placeIn(edge.target) }))
      .filter(({ source, target }) => source !== target),
    membersOf,
  };
}

function blockFor(group: VevaviNode): VevaviNode {
  const { width, height } = groupBounds({ ...group, ...group.position });
  return { ...group, kind: 'collection', data: { title: '', width, height } };
}
