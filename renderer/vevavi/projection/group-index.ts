import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { collapsedGroupProxyMembers } from '../node/collapsed-group-members.js';
import { groupsFromBelow } from '../rules/group-assignment.js';

/** The groups of a canvas, by id, the upper ones last. */
export interface GroupIndex {
  groups: ReadonlyMap<string, VevaviNode>;
  /** The first members of each. */
  previews: ReadonlyMap<string, VevaviNode[]>;
  /** How many members can be used as references. */
  referenceCounts: ReadonlyMap<string, number>;
  /** Where the uppermost member of each begins. */
  tops: ReadonlyMap<string, number>;
}

const known = new WeakMap<readonly VevaviNode[], GroupIndex>();

/** Made once for each state of the canvas: a new selection projects the same cards again. */
export function groupIndex(nodes: VevaviNode[]): GroupIndex {
  const made = known.get(nodes);
  if (made) return made;
  const groups = new Map(groupsFromBelow(nodes).map((group) => [group.id, group]));
  const referenceCounts = new Map<string, number>();
  const tops = new Map<string, number>();
  for (const { groupId, kind, position } of nodes) {
    if (!groupId || kind === 'group') continue;
    referenceCounts.set(groupId, (referenceCounts.get(groupId) ?? 0) + 1);
    tops.set(groupId, Math.min(position.y, tops.get(groupId) ?? position.y));
  }
  const index = { groups, previews: collapsedGroupProxyMembers(nodes), referenceCounts, tops };
  known.set(nodes, index);
  return index;
}
