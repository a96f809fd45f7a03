import type { Point } from '../../../../shared/contracts/foundation.js';
import { liesInFrame } from '../../../../shared/vevavi/lies-in-frame.js';
import { newlyCovered } from '../layout/newly-covered.js';
import { groupBounds, grownFrame, memberBounds, openGroups } from '../layout/vevavi-group-frames.js';
import { type GroupRefitDeps, refitVevaviGroups } from './refit-vevavi-groups.js';

/**
 * Lets the frame of a group grow around a new card that the user has made in it and for which it had no room, but over nothing
 * that does not belong to it. Joins the change that makes the card. Answers the group if it has grown.
 */
export function growAroundNew(
  deps: GroupRefitDeps,
  vevaviId: string,
  { nodeId, hand }: { nodeId: string; hand: Point },
): string[] {
  const nodes = deps.documents.listActiveDocumentNodes(vevaviId);
  const card = nodes.find(({ id }) => id === nodeId);
  const isUnderHand = (group: (typeof nodes)[number]) =>
    liesInFrame({ ...hand, width: 0, height: 0 }, groupBounds(group));
  const group = openGroups(nodes).findLast(isUnderHand);
  if (!card || !group) return [];
  const from = groupBounds(group);
  const frame = { node: group, from, to: grownFrame(from, memberBounds(card)) };
  const others = nodes.filter(({ id, groupId }) => id !== nodeId && groupId !== group.id);
  if (newlyCovered(frame, others, deps.host.measuredVevaviNodeSizes(vevaviId, others)).length > 0) return [];
  // Its middle may lie outside until the frame has grown.
  deps.documents.updateNodeGroups(vevaviId, [{ nodeId, groupId: group.id }]);
  return refitVevaviGroups(deps, vevaviId, [group.id], { nodeIds: [nodeId] }).changedNodeIds;
}
