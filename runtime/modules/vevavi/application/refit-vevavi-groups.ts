import type { VevaviNodeMove } from '../../../../shared/contracts/vevavi.js';
import { listsByKey } from '../../../../shared/values/lists-by-key.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { ejectCollidingNonMembers, fitVevaviGroup } from '../layout/vevavi-group-frames.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type { VevaviHost } from '../ports/vevavi-host.js';

export interface GroupRefitDeps {
  documents: VevaviDocumentRepository;
  host: Pick<VevaviHost, 'measuredVevaviNodeSizes'>;
}

export interface GroupRefitReason {
  /** Frames grow around these cards, and around the members of these groups. Others may stick out as the user has laid them. */
  nodeIds: readonly string[];
  /**
   * A group whose members are all among these nodes may get a smaller frame, too. By an agent, they also leave the frames of
   * groups to which they don't belong.
   */
  arePlaced?: boolean;
  /** Frames push away what they cover for these nodes: agents do not see the canvas. */
  isByAgent?: boolean;
  /** What frames keep from these cards at least. */
  leastRoom?: number;
}

export interface GroupRefit {
  /** Groups that were written to, in the order of the request. */
  resizedGroupIds: string[];
  /** The groups that were resized, and whatever they pushed away. */
  changedNodeIds: string[];
  /** What was pushed away, and where it stands now. */
  pushedAway: VevaviNodeMove[];
}

/**
 * Draws the frames of groups around their members again: where an agent works, and where groups are made or filled. What
 * users do by hand leaves frames as they are. Joins the change that made it necessary, whose delta has to tell of it.
 */
export function refitVevaviGroups(
  { documents, host }: GroupRefitDeps,
  vevaviId: string,
  groupIds: readonly string[],
  { nodeIds, arePlaced = false, isByAgent = false, leastRoom }: GroupRefitReason,
): GroupRefit {
  const nothing = { resizedGroupIds: [], changedNodeIds: [], pushedAway: [] };
  const concerned = new Set(nodeIds);
  const leavesOtherGroups = arePlaced && isByAgent && concerned.size > 0;
  if (groupIds.length === 0 && !leavesOtherGroups) return nothing;
  // One read for all groups: on a large canvas it takes longer than everything else here.
  const nodes = documents.listActiveDocumentNodes(vevaviId);
  const groups = findGroups(documents, vevaviId, nodes, groupIds);
  const groupsInQuestion = leavesOtherGroups ? nodes.filter(isGroup) : groups;
  if (groupsInQuestion.length === 0) return nothing;

  const measuredSizes = host.measuredVevaviNodeSizes(vevaviId, nodes);
  const members = listsByKey(nodes.map((node) => [node.groupId, node]));
  const membersOf = (group: VevaviDocumentNode) => members.get(group.id) ?? [];
  const collapsedIds = new Set(nodes.flatMap(({ id, data }) => (data.collapsed ? id : [])));
  const fits = groups.flatMap((group) => {
    const all = membersOf(group);
    const around = concerned.has(group.id) ? all : all.filter(({ id }) => concerned.has(id));
    const preserveFrame = !(arePlaced && all.every(({ id }) => concerned.has(id)));
    // What agents draw pushes away what it covers.
    const isBeside = ({ id, groupId = '' }: VevaviDocumentNode) =>
      id !== group.id && groupId !== group.id && !collapsedIds.has(groupId);
    const beside = preserveFrame || isByAgent ? [] : nodes.filter(isBeside);
    return fitVevaviGroup(group, all, { around, beside, measuredSizes, preserveFrame, leastRoom }) ?? [];
  });
  for (const { nodeId, ...change } of fits) documents.updateNodeDocument(vevaviId, nodeId, change);

  const fitted = new Map(fits.map(({ nodeId, ...change }) => [nodeId, change]));
  const fittedNodes = nodes.map((node) => {
    const change = fitted.get(node.id);
    return change ? { ...node, ...change } : node;
  });
  const pushedAway = ejectCollidingNonMembers(fittedNodes, {
    groupIds: groupsInQuestion.map(({ id }) => id),
    roomFor: isByAgent ? concerned : new Set(),
    measuredSizes,
  });
  documents.updateNodePositions(vevaviId, pushedAway);

  const resizedGroupIds = [...fitted.keys()];
  const changedNodeIds = [...resizedGroupIds, ...pushedAway.map(({ nodeId }) => nodeId)];
  return { resizedGroupIds, changedNodeIds, pushedAway };
}

/** Frames stay as they are. Answers the groups that have another number of members now. */
export function countGroupMembers(
  documents: VevaviDocumentRepository,
  vevaviId: string,
  groupIds: readonly string[],
): string[] {
  if (groupIds.length === 0) return [];
  const members = listsByKey(documents.listActiveGroupMembers(vevaviId, groupIds).map((node) => [node.groupId, node]));
  const counted = documents.findDocumentNodes(vevaviId, groupIds).flatMap(({ id, data }) => {
    const groupMemberCount = members.get(id)?.length ?? 0;
    return groupMemberCount === data.groupMemberCount ? [] : { nodeId: id, data: { ...data, groupMemberCount } };
  });
  documents.updateNodeDataBatch(vevaviId, counted);
  return counted.map(({ nodeId }) => nodeId);
}

/** The groups among these nodes, and those to which others of them belong. */
export function groupIdsOf(nodes: readonly VevaviDocumentNode[]): string[] {
  return [...new Set(nodes.flatMap((node) => (isGroup(node) ? node.id : (node.groupId ?? []))))];
}

const isGroup = (node: VevaviDocumentNode) => node.kind === 'group';

/** Finds groups in the trash too, whose members may have stayed on the canvas. */
function findGroups(
  documents: VevaviDocumentRepository,
  vevaviId: string,
  activeNodes: readonly VevaviDocumentNode[],
  groupIds: readonly string[],
): VevaviDocumentNode[] {
  const wanted = new Set(groupIds);
  const active = new Map(activeNodes.filter((node) => wanted.has(node.id)).map((node) => [node.id, node]));
  return [...wanted]
    .map((groupId) => active.get(groupId) ?? documents.findDocumentNode(vevaviId, groupId))
    .filter((node) => node !== undefined)
    .filter(isGroup);
}
