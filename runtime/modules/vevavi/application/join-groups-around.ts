import { isContentNode } from '../../../../shared/contracts/is-content-node.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { overlapOf } from '../layout/rectangles.js';
import { groupBounds } from '../layout/vevavi-group-frames.js';
import { estimateVevaviNodeSize } from '../layout/vevavi-node-size.js';
import { type GroupRefitDeps, refitVevaviGroups } from './refit-vevavi-groups.js';

/**
 * New cards that lie wholly in the frame of an open group belong to it. Joins the change that adds them, whose delta has to
 * tell of the answered nodes.
 */
export function joinGroupsAround(
  deps: GroupRefitDeps,
  vevaviId: string,
  { before, added }: { before: readonly VevaviDocumentNode[]; added: readonly VevaviDocumentNode[] },
): string[] {
  const groups = before.filter(({ kind, data }) => kind === 'group' && !data.collapsed);
  if (groups.length === 0) return [];
  const joining = added.flatMap((node) => {
    if (!isContentNode(node) || node.groupId) return [];
    const { width, height } = estimateVevaviNodeSize(node);
    const card = { x: node.x, y: node.y, width, height };
    // The one that lies above.
    const group = groups.findLast((group) => overlapOf(groupBounds(group), card) === width * height);
    return group ? { nodeId: node.id, groupId: group.id } : [];
  });
  deps.documents.updateNodeGroups(vevaviId, joining);
  const { changedNodeIds } = refitVevaviGroups(deps, vevaviId, [...new Set(joining.map(({ groupId }) => groupId))]);
  return [...joining.map(({ nodeId }) => nodeId), ...changedNodeIds];
}
