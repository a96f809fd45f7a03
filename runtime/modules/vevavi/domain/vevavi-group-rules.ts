/*
 * Decides who belongs to which group and how groups are made, folded and dissolved. A wish is
 * first reduced to one entry per node or group, then checked as a whole against the active nodes,
 * and only then compared with the present state, so one bad id refuses everything. The results
 * describe what to write and leave the state alone. Assigning and dropping share wantedGroups,
 * which pairs the wanted group with the current one; a drop also relies on moveNodes for whatever
 * is dragged along.
 */
import { commandLimits } from '../../../../shared/contracts/command-limits.js';
import type { Point } from '../../../../shared/contracts/foundation.js';
import type { VevaviNodeMove } from '../../../../shared/contracts/vevavi.js';
import { VEVAVI_GROUP_RESIZE_BOUNDS } from '../../../../shared/vevavi/vevavi-node-geometry.js';
import {
  activeGroup,
  activeNode,
  distinctIds,
  heldNode,
  type VevaviDocumentNode,
  type VevaviDocumentState,
} from './vevavi-document-state.js';
import { moveNodes, type NewVevaviNode } from './vevavi-node-rules.js';
import { singleLine } from './vevavi-node-text.js';
import { isFinitePoint, positionWithinVevavi } from './vevavi-position.js';

/**
 * The refusals below spell these limits out as 50, 20 and 160, so a new value has to reach the
 * messages too.
 */
const mostMembers = commandLimits.groupMembers;
const mostGroups = 20;
const longestTitle = 160;
const emptyGroupSize = { width: 520, height: 300 };

export interface VevaviGroupAssignment {
  nodeId: string;
  /** The new group; without one, the node leaves the one that it is in. */
  groupId?: string | null;
}

export interface VevaviGroupDrop extends VevaviGroupAssignment {
  position: Point;
  /** Dragged along. They keep their groups, unless another one is named, or none (null). */
  others?: readonly (VevaviNodeMove & { groupId?: string | null })[];
}

export interface VevaviGroupCreation {
  title: string;
  description?: string;
  nodeIds: readonly string[];
  position?: Point;
  /** Whether the title only stands there until the user writes one. */
  isUnnamed?: boolean;
}

export interface VevaviGroupCollapse {
  groupId: string;
  collapsed: boolean;
}

export interface VevaviGroupChange {
  nodeId: string;
  /**
   * Null stands for no group here, while a stored node simply lacks the field. Both sides are
   * brought to null so that they can be compared directly.
   */
  groupId: string | null;
  currentGroupId: string | null;
}

/**
 * Undefined, null, an empty string and bare spaces become null; " g " becomes "g".
 */
const orNone = (groupId: string | null | undefined) => groupId?.trim() || null;

/** The last group given for a node counts. */
export function assignNodeGroups(
  state: VevaviDocumentState,
  assignments: readonly VevaviGroupAssignment[],
): { changes: readonly VevaviGroupChange[]; affectedGroupIds: readonly string[] } {
  // A repeated key keeps its first place and takes the last value: a to g1, b to g1, a to g2
  // leaves a with g2, followed by b with g1.
  const requested = new Map(assignments.map(({ nodeId, groupId }) => [nodeId.trim(), orNone(groupId)]));
  // Counted after merging, so repeated ids do not use up the limit.
  if (requested.size < 1 || requested.size > mostMembers) {
    throw new Error('A single operation can update 1–50 group members');
  }
  // Nodes already where they are wanted drop out, and their groups are then not reported as
  // affected.
  const changes = wantedGroups(state, requested).filter(isGroupChange);
  return { changes, affectedGroupIds: groupsOf(changes) };
}

const isGroupChange = ({ groupId, currentGroupId }: VevaviGroupChange) => groupId !== currentGroupId;

function wantedGroups(state: VevaviDocumentState, requested: ReadonlyMap<string, string | null>): VevaviGroupChange[] {
  const nodes = requireMembers(state, [...requested.keys()]);
  if (nodes.some((node) => node.kind === 'group')) {
    throw new Error('A Group container cannot be a member of another Group');
  }
  // Null means leaving and needs no target; any other value must name an active group.
  if ([...requested.values()].some((groupId) => groupId !== null && !activeGroup(state, groupId))) {
    throw new Error('Some target Vevavi Groups do not exist');
  }
  // The requested ids are the map's keys and the nodes were found by them, so looking up node.id
  // hits the right entry.
  return nodes.map((node) => ({
    nodeId: node.id,
    groupId: requested.get(node.id) ?? null,
    currentGroupId: node.groupId ?? null,
  }));
}

/** The group that a node leaves comes before the one that it joins. */
function groupsOf(changes: readonly Omit<VevaviGroupChange, 'nodeId'>[]): string[] {
  const groupIds = changes.flatMap(({ currentGroupId, groupId }) => [currentGroupId, groupId]);
  // The Set keeps the first occurrence: one node going from g1 to g2 and another leaving g2 give
  // g1, g2.
  return [...new Set(groupIds)].filter((groupId) => groupId !== null);
}

/** Nodes let go of on the canvas: on a group they join, beside it they leave. */
export function dropNodeIntoGroup(state: VevaviDocumentState, drop: VevaviGroupDrop) {
  const nodeId = drop.nodeId.trim();
  const groupId = orNone(drop.groupId);
  const node = activeNode(state, nodeId);
  if (!node) throw new Error('Vevavi Node does not exist or is already in Trash');
  if (node.kind === 'group') throw new Error('A Group container cannot be a member of another Group');
  if (!isFinitePoint(drop.position)) throw new Error('Node position is invalid');
  if (groupId !== null && !activeGroup(state, groupId)) throw new Error('Target Vevavi Group does not exist');
  // Compared and returned in this adjusted form, so a drop that comes out at the old coordinates
  // is no move.
  const { x, y } = positionWithinVevavi(drop.position);
  const others = drop.others ?? [];
  // Undefined keeps the present group, null leaves it. A group container may therefore be dragged
  // along as long as no groupId is given for it, because wantedGroups would refuse it.
  const regrouped = others.filter((other) => other.groupId !== undefined);
  const wanted = wantedGroups(
    state,
    new Map([[nodeId, groupId], ...regrouped.map((other) => [other.nodeId, orNone(other.groupId)] as const)]),
  );
  // Affected groups come from the whole wanted list: a node moved within g reports g although
  // groupChanges is empty. The dropped node is filtered out of moves, where it could turn up as a
  // member of a dragged group, since its place is already given by x and y.
  return {
    nodeId,
    x,
    y,
    groupId,
    groupChanges: wanted.filter(isGroupChange) as readonly VevaviGroupChange[],
    positionChanged: x !== node.x || y !== node.y,
    moves: moveNodes(state, others).changes.filter((move) => move.nodeId !== nodeId),
    affectedGroupIds: groupsOf(wanted) as readonly string[],
  };
}

/** The last flag given for a group counts. */
export function setGroupsCollapsed(
  state: VevaviDocumentState,
  updates: readonly VevaviGroupCollapse[],
): { changes: readonly VevaviGroupCollapse[] } {
  const requested = new Map(updates.map(({ groupId, collapsed }) => [groupId.trim(), collapsed]));
  if (requested.size < 1 || requested.size > mostGroups) {
    throw new Error('A single operation can update 1–20 Groups');
  }
  // A group without the flag counts as open, so asking to open it changes nothing.
  const changed = requireGroups(state, [...requested.keys()]).filter(
    (group) => requested.get(group.id) !== (group.data.collapsed === true),
  );
  // The id was a key of requested, hence the assertion that a flag is there.
  return { changes: changed.map(({ id }) => ({ groupId: id, collapsed: requested.get(id)! })) };
}

export function createGroup(
  state: VevaviDocumentState,
  creation: VevaviGroupCreation & { id: string },
): { group: NewVevaviNode; memberNodeIds: readonly string[] } {
  const id = creation.id.trim();
  // Held nodes include those in the trash, so their ids cannot be taken either.
  if (!id || heldNode(state, id)) throw new Error('Vevavi Group identity is invalid or duplicated');
  const title = singleLine(creation.title);
  // Measured after the title is put on one line, in UTF-16 units, so an emoji can count as two.
  if (!title || title.length > longestTitle) throw new Error('Group title must contain 1–160 characters');
  // Blank ids are not dropped as in distinctIds: one stays as an empty string and is refused as an
  // unknown node.
  const memberNodeIds = [...new Set(creation.nodeIds.map((nodeId) => nodeId.trim()))];
  const members = requireMembers(state, memberNodeIds);
  // Repeats are already merged, so "a" and "a " make one member and are refused. No members at all
  // is allowed.
  if (members.length === 1 || members.length > mostMembers) {
    throw new Error('A Group must be empty or contain 2–50 Nodes');
  }
  if (members.some((node) => node.kind === 'group')) throw new Error('Nested Groups are not supported');
  if (members.some((node) => node.groupId)) {
    throw new Error('Some Nodes already belong to another Group; ungroup them first');
  }
  // A missing coordinate becomes 0, so a group without a position starts at the origin.
  const position = { x: creation.position?.x ?? 0, y: creation.position?.y ?? 0 };
  if (!isFinitePoint(position)) throw new Error('Group position is invalid');
  const { minWidth, minHeight } = VEVAVI_GROUP_RESIZE_BOUNDS;
  // A blank description falls back to the title. When isUnnamed is not set, the key is absent, not
  // false.
  const data = {
    eyebrow: 'GROUP',
    title,
    description: creation.description?.trim() || title,
    collapsed: false,
    ...(creation.isUnnamed && { isUnnamed: true }),
    // With members, this size lasts only until the frame is fitted around them.
    ...(members.length > 0 ? { width: minWidth, height: minHeight } : emptyGroupSize),
    groupMemberCount: members.length,
  };
  // The group node does not list its members; they come back beside it as ids, in the order given.
  return { group: { id, kind: 'group', ...positionWithinVevavi(position), data }, memberNodeIds };
}

export function ungroupGroups(
  state: VevaviDocumentState,
  givenGroupIds: readonly string[],
): { groupIds: readonly string[]; memberNodeIds: readonly string[] } {
  const groupIds = distinctIds(givenGroupIds);
  if (groupIds.length < 1 || groupIds.length > mostGroups) {
    throw new Error('A single operation can ungroup 1–20 Groups');
  }
  // Called for its refusal alone, so that an unknown group is not mistaken for one without
  // members.
  requireGroups(state, groupIds);
  const groups = new Set(groupIds);
  // Members in the trash are not listed. The rest come in document order, not in the order of the
  // groups given.
  const members = state.nodes.filter((node) => !node.trashedAt && node.groupId && groups.has(node.groupId));
  return { groupIds, memberNodeIds: members.map((node) => node.id) };
}

function requireMembers(state: VevaviDocumentState, nodeIds: readonly string[]): VevaviDocumentNode[] {
  return nodeIds.map((nodeId) => {
    const node = activeNode(state, nodeId);
    // Unlike requireNodes, this stops at the first miss, counts trashed nodes as missing and does
    // not name the id.
    if (!node) throw new Error('Some Vevavi Nodes do not exist or are already in Trash');
    return node;
  });
}

function requireGroups(state: VevaviDocumentState, groupIds: readonly string[]): VevaviDocumentNode[] {
  return groupIds.map((groupId) => {
    const group = activeGroup(state, groupId);
    // An active node of another kind is refused here as well, because activeGroup checks the kind.
    if (!group) throw new Error('Some Vevavi Groups do not exist');
    return group;
  });
}
