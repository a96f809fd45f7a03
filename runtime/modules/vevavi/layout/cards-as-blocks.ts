import type { Size } from '../../../../shared/contracts/foundation.js';
import type { VevaviEdge, VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { listsByKey } from '../../../../shared/values/lists-by-key.js';
import { groupBounds } from './vevavi-group-frames.js';

export interface CardBlocks {
  nodes: VevaviNode[];
  edges: VevaviEdge[];
  /** The nodes for which another one stands. */
  membersOf: ReadonlyMap<string, readonly string[]>;
}

/**
 * Prepares a layout that leaves groups as they are inside: each stands there for its members, as one card of its size.
 * `nodes` have the groups, `edges` connect content.
 */
export function groupsAsBlocks(nodes: readonly VevaviNode[], edges: readonly VevaviEdge[]): CardBlocks {
  const groups = new Set(nodes.filter(({ kind }) => kind === 'group').map(({ id }) => id));
  const blockOf = new Map<string, string>();
  for (const { id, kind, groupId } of nodes) {
    if (kind !== 'group' && groupId && groups.has(groupId)) blockOf.set(id, groupId);
  }
  return cardsAsBlocks({ nodes, edges, blockOf, sizeOf: (group) => groupBounds({ ...group, ...group.position }) });
}

/** Lets some nodes stand for others, as cards of the size that all of them take together. */
export function cardsAsBlocks({
  nodes,
  edges,
  blockOf,
  sizeOf,
}: {
  nodes: readonly VevaviNode[];
  edges: readonly VevaviEdge[];
  blockOf: ReadonlyMap<string, string>;
  sizeOf: (node: VevaviNode) => Size;
}): CardBlocks {
  const membersOf = listsByKey([...blockOf].map(([id, block]) => [block, id]));
  const placeIn = (id: string) => blockOf.get(id) ?? id;
  const blockFor = (node: VevaviNode): VevaviNode => {
    const { width, height } = sizeOf(node);
    return { ...node, kind: 'collection', data: { title: '', width, height } };
  };
  return {
    nodes: nodes.flatMap((node) => (membersOf.has(node.id) ? blockFor(node) : blockOf.has(node.id) ? [] : node)),
    edges: edges
      .map((edge) => ({ ...edge, source: placeIn(edge.source), target: placeIn(edge.target) }))
      .filter(({ source, target }) => source !== target),
    membersOf,
  };
}
