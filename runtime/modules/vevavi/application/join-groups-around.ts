import { isContentNode } from '../../../../shared/contracts/is-content-node.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { overlapOf } from '../layout/rectangles.js';
import { groupBounds, openGroups } from '../layout/vevavi-group-frames.js';
import { resolveVevaviNodeSize } from '../layout/vevavi-node-size.js';
import { type GroupRefitDeps, refitVevaviGroups } from './refit-vevavi-groups.js';

export interface JoiningCards {
  nodes: readonly VevaviDocumentNode[];
  cards: readonly VevaviDocumentNode[];
  groupId?: string;
}

/**
 * Cards without a group that lie wholly in the frame of an open one join it: new ones, and those around which the user has
 * drawn it. New ones may have been put into a certain group, which then grows around them. Joins the change that brings them together, whose delta has to tell of the answered nodes.
 */
export function joinGroupsAround(
  deps: GroupRefitDeps,
  vevaviId: string,
  { nodes, cards, groupId }: JoiningCards,
): string[] {
  const groups = openGroups(nodes);
  if (groups.length === 0) return [];
  const measuredSizes = deps.host.measuredVevaviNodeSizes(vevaviId, cards);
  const joining = cards.flatMap((node) => {
    if (!isContentNode(node) || node.groupId) return [];
    const { width, height } = resolveVevaviNodeSize(node, measuredSizes);
    const card = { x: node.x, y: node.y, width, height };
    const group = groups.findLast(
      (group) => group.id === groupId || (!groupId && overlapOf(groupBounds(group), card) === width * height),
    );
    return group ? { nodeId: node.id, groupId: group.id } : [];
  });
  deps.documents.updateNodeGroups(vevaviId, joining);
  const { changedNodeIds } = refitVevaviGroups(deps, vevaviId, [...new Set(joining.map(({ groupId }) => groupId))]);
  return [...joining.map(({ nodeId }) => nodeId), ...changedNodeIds];
}
