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
  /** A group whose members are all among these nodes may get a smaller frame, too. */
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

/** Draws the frames of groups around their members again. Joins the change that made it necessary, whose delta has to tell of it. */
export function refitVevaviGroups(
  { documents, host }: GroupRefitDeps,
  vevaviId: string,
  groupIds: readonly string[] | 'all',
  { measuredSizes, placedNodeIds = new Set(), roomFor = new Set() }: GroupRefitOptions = {},
): GroupRefit {
  const nothing = { resizedGroupIds: [], changedNodeIds: [], pushedAway: [] };
  if (groupIds.length === 0) return nothing;
  // One read for all groups: on a large canvas it takes longer than everything else here.
  const nodes = documents.listActiveDocumentNodes(vevaviId);
  const groups = groupIds === 'all' ? nodes.filter(isGroup) : findGroups(documents, vevaviId, nodes, groupIds);
  if (groups.length === 0) return nothing;

  const keptSizes = host.measuredVevaviNodeSizes(vevaviId, nodes);
  const members = listsByKey(nodes.map((node) => [node.groupId, node]));
  const membersOf = (group: VevaviDocumentNode) => members.get(group.id) ?? [];
  const fits = groups.flatMap((group) => {
    const preserveFrame = !membersOf(group).every(({ id }) => placedNodeIds.has(id));
    const sizes = measuredSizes ?? keptSizes;
    const isByAgent = roomFor.size > 0;
    return fitVevaviGroup(group, membersOf(group), { measuredSizes: sizes, preserveFrame, isByAgent }) ?? [];
  });
  for (const { nodeId, ...change } of fits) documents.updateNodeDocument(vevaviId, nodeId, change);

  const fitted = new Map(fits.map(({ nodeId, ...change }) => [nodeId, change]));
  const fittedNodes = nodes.map((node) => {
    const change = fitted.get(node.id);
    return change ? { ...node, ...change } : node;
  });
  const pushedAway = ejectCollidingNonMembers(fittedNodes, {
    groupIds: groups.map(({ id }) => id),
    roomFor,
    measuredSizes: keptSizes,
  });
  documents.updateNodePositions(vevaviId, pushedAway);

  const resizedGroupIds = [...fitted.keys()];
  const changedNodeIds = [...resizedGroupIds, ...pushedAway.map(({ nodeId }) => nodeId)];
  return { resizedGroupIds, changedNodeIds, pushedAway };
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
