import type { VevaviNode } from '../../../shared/contracts/vevavi.js';

const shownMembers = 4;

/** What a collapsed group shows of itself: by group id its first members, in reading order from the left. */
export function collapsedGroupProxyMembers(nodes: readonly VevaviNode[]): ReadonlyMap<string, VevaviNode[]> {
  const members = new Map<string, VevaviNode[]>();
  for (const node of nodes) if (node.kind === 'group') members.set(node.id, []);
  for (const node of nodes) if (node.groupId && node.kind !== 'group') members.get(node.groupId)?.push(node);
  for (const [groupId, all] of members) members.set(groupId, all.sort(byPlace).slice(0, shownMembers));
  return members;
}

function byPlace(one: VevaviNode, other: VevaviNode): number {
  return one.position.x - other.position.x || one.position.y - other.position.y || (one.id < other.id ? -1 : 1);
}
