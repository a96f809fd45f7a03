import type { VevaviNodeMove } from '../../../../shared/contracts/vevavi.js';
import { listsByKey } from '../../../../shared/values/lists-by-key.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { ejectCollidingNonMembers, fitVevaviGroup } from '../layout/vevavi-group-frames.js';
import type { VevaviNodeSizes } from '../layout/vevavi-node-size.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type { VevaviHost } from '../ports/vevavi-host.js';

export interface GroupRefitDeps {
  documents: VevaviDocumentRepository;
  host: Pick<VevaviHost, 'measuredVevaviNodeSizes'>;
}

export interface GroupRefitOptions {
  /** The sizes of the members, where the caller knows newer ones than those that are kept. */
  measuredSizes?: VevaviNodeSizes;
  /**
   * A group whose members are all among these nodes may get a smaller frame, too. Those of them that get room also leave the
   * frames of groups to which they don't belong.
   */
  placedNodeIds?: ReadonlySet<string>;
  /**
   * Nodes that get room: frames push away what they cover for them. Agents need it, who do not see the canvas. What users do
   * by hand moves nothing but what they have in hand.
   */
  roomFor?: ReadonlySet<string>;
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
 * Draws the frames of groups around their members again. Only of those that the change concerns: what it leaves alone keeps
 * its frame. Joins the change that made it necessary, whose delta has to tell of it.
 */
export function refitVevaviGroups(
  { documents, host }: GroupRefitDeps,
  vevaviId: string,
  groupIds: readonly string[],
  { measuredSizes, placedNodeIds = new Set(), roomFor = new Set() }: GroupRefitOptions = {},
): GroupRefit {
  const nothing = { resizedGroupIds: [], changedNodeIds: [], pushedAway: [] };
  const leavesOtherGroups = placedNodeIds.size > 0 && roomFor.size > 0;
  if (groupIds.length === 0 && !leavesOtherGroups) return nothing;
  // One read for all groups: on a large canvas it takes longer than everything else here.
  const nodes = documents.listActiveDocumentNodes(vevaviId);
  const groups = findGroups(documents, vevaviId, nodes, groupIds);
  const groupsInQuestion = leavesOtherGroups ? nodes.filter(isGroup) : groups;
  if (groupsInQuestion.length === 0) return nothing;

  const keptSizes = host.measuredVevaviNodeSizes(vevaviId, nodes);
  const members = listsByKey(nodes.map((node) => [node.groupId, node]));
  const membersOf = (group: VevaviDocumentNode) => members.get(group.id) ?? [];
  const fits = groups.flatMap((group) => {
    const preserveFrame = !membersOf(group).every(({ id }) => placedNodeIds.has(id));
    return fitVevaviGroup(group, membersOf(group), { measuredSizes: measuredSizes ?? keptSizes, preserveFrame }) ?? [];
  });
  for (const { nodeId, ...change } of fits) documents.updateNodeDocument(vevaviId, nodeId, change);

  const fitted = new Map(fits.map(({ nodeId, ...change }) => [nodeId, change]));
  const fittedNodes = nodes.map((node) => {
    const change = fitted.get(node.id);
    return change ? { ...node, ...change } : node;
  });
  const pushedAway = ejectCollidingNonMembers(fittedNodes, {
    groupIds: groupsInQuestion.map(({ id }) => id),
    roomFor,
    measuredSizes: keptSizes,
  });
  documents.updateNodePositions(vevaviId, pushedAway);

  const resizedGroupIds = [...fitted.keys()];
  const changedNodeIds = [...resizedGroupIds, ...pushedAway.map(({ nodeId }) => nodeId)];
  return { resizedGroupIds, changedNodeIds, pushedAway };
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
