import { commandLimits } from '../../../shared/contracts/command-limits.js';
import type { Point, Rectangle, Size } from '../../../shared/contracts/foundation.js';
import type { PageCommand } from '../../../shared/contracts/runtime-commands.js';
import type { VevaviNode, VevaviNodeMove } from '../../../shared/contracts/vevavi.js';
import { listsByKey } from '../../../shared/values/lists-by-key.js';
import { boundsOf } from '../../../shared/vevavi/bounds-of.js';
import { liesInFrame, staysInFrame } from '../../../shared/vevavi/lies-in-frame.js';
import { COLLAPSED_VEVAVI_GROUP_SIZE } from '../../../shared/vevavi/vevavi-node-geometry.js';

/** A card as the graph view reports it: members are placed relative to their group. */
export interface DraggedNode {
  id: string;
  position: Point;
  measured?: Partial<Size>;
}

/** What a drag needs to know of the canvas, in canvas coordinates. */
export interface GroupAssignmentIndex {
  assignableNodeIds: ReadonlySet<string>;
  groupByNodeId: ReadonlyMap<string, string | undefined>;
  positionByNodeId: ReadonlyMap<string, Point>;
  /** Expanded groups, the upper ones last. */
  targets: ({ id: string } & Rectangle)[];
}

export interface GroupDropAssignment {
  nodeId: string;
  /** A card without one leaves its group. */
  groupId?: string;
}

export interface GroupDropPreview {
  nodeId: string;
  groupId: string;
  mode: 'entering' | 'leaving';
}

/** A group that is dragged too keeps its members and takes in no other card: all of them move along with it. */
export function groupAssignmentIndex(nodes: VevaviNode[], draggedNodes: DraggedNode[] = []): GroupAssignmentIndex {
  const draggedIds = new Set(draggedNodes.map(({ id }) => id));
  const isAssignable = ({ kind, groupId }: VevaviNode) => kind !== 'group' && !draggedIds.has(groupId ?? '');
  return {
    assignableNodeIds: new Set(nodes.filter(isAssignable).map(({ id }) => id)),
    groupByNodeId: new Map(nodes.map(({ id, groupId }) => [id, groupId])),
    positionByNodeId: new Map(nodes.map(({ id, position }) => [id, position])),
    targets: groupsFromBelow(nodes)
      .filter(({ id, data }) => !data.collapsed && !draggedIds.has(id))
      .map((group) => ({ id: group.id, ...group.position, ...groupSize(group) })),
  };
}

export function groupSize({ data: { collapsed, width = 420, height = 220 } }: VevaviNode): Size {
  return collapsed ? COLLAPSED_VEVAVI_GROUP_SIZE : { width, height };
}

/**
 * One that begins further down or right lies above others, so that no frame covers a title. Above these lie those that were
 * opened over cards, and above all the folded ones.
 */
export function groupsFromBelow(nodes: readonly VevaviNode[]): VevaviNode[] {
  const layer = ({ data }: VevaviNode) => (data.collapsed ? Number.MAX_VALUE : (data.openLayer ?? 0));
  const start = ({ position }: VevaviNode) => position.x + position.y;
  return nodes
    .filter(({ kind }) => kind === 'group')
    .sort((one, other) => layer(one) - layer(other) || start(one) - start(other));
}

/**
 * The group that the card would go into, or nothing when the drop would not change its group. The cards of its group that are
 * dragged with it keep it there as long as they can.
 */
export function groupDropTarget(
  index: GroupAssignmentIndex,
  node: DraggedNode,
  together: readonly DraggedNode[] = [node],
): GroupDropAssignment | undefined {
  if (!index.assignableNodeIds.has(node.id)) return undefined;
  const currentGroupId = index.groupByNodeId.get(node.id);
  const placeOf = ({ position, measured }: DraggedNode) => ({
    width: 0,
    height: 0,
    ...measured,
    ...canvasPosition(index.positionByNodeId, currentGroupId, position),
  });
  const card = placeOf(node);
  const before = { ...card, ...index.positionByNodeId.get(node.id) };
  const around = index.targets.filter((target) =>
    target.id === currentGroupId
      ? staysInFrame({ card: before, frame: target }, card, target, boundsOf(together.map(placeOf)))
      : liesInFrame(card, target),
  );
  // Within its own group, a card goes into no other one in which it has lain all along.
  const own = around.find(({ id }) => id === currentGroupId);
  const groupId = around.findLast((target) => !own || target === own || !liesInFrame(before, target))?.id;
  return groupId === currentGroupId ? undefined : { nodeId: node.id, groupId };
}

/** Which of the dragged cards change their group. */
export function groupAssignments(index: GroupAssignmentIndex, dragged: readonly DraggedNode[]): GroupDropAssignment[] {
  const groupOf = ({ id }: DraggedNode) => index.groupByNodeId.get(id);
  const assignable = dragged.filter(({ id }) => index.assignableNodeIds.has(id));
  const lists = listsByKey(assignable.map((node) => [groupOf(node), node]));
  return assignable.flatMap((node) => groupDropTarget(index, node, lists.get(groupOf(node))) ?? []);
}

/** Where the dragged cards lie on the canvas. Members whose group moves too are left out: the runtime takes them along. */
export function absoluteNodePositions(nodes: VevaviNode[], draggedNodes: DraggedNode[]): VevaviNodeMove[] {
  const draggedIds = new Set(draggedNodes.map(({ id }) => id));
  const { groupByNodeId, positionByNodeId } = groupAssignmentIndex(nodes);
  return draggedNodes.flatMap(({ id, position }) => {
    const groupId = groupByNodeId.get(id);
    if (groupId && draggedIds.has(groupId)) return [];
    return { nodeId: id, ...canvasPosition(positionByNodeId, groupId, position) };
  });
}

/** One command, so that a drag is one step of undo. */
export function nodeMoveCommand(input: {
  sessionId: string;
  positions: VevaviNodeMove[];
  assignments?: readonly GroupDropAssignment[];
  /** Where the hand took those that somebody else has moved meanwhile. */
  takenFrom?: VevaviNodeMove[];
}): PageCommand {
  const { sessionId, assignments = [], takenFrom } = input;
  const positions = input.positions.map(({ nodeId, x, y }) => ({ nodeId, x: withinCanvas(x), y: withinCanvas(y) }));
  const groupIds = new Map(assignments.map(({ nodeId, groupId }) => [nodeId, groupId ?? null]));
  const first = positions.find(({ nodeId }) => groupIds.has(nodeId));
  if (!first) return { type: 'vevavi.nodes.move', sessionId, positions, ...(takenFrom?.length && { takenFrom }) };
  const { nodeId, x, y } = first;
  const others = positions
    .filter((position) => position !== first)
    .map((position) => ({
      ...position,
      ...(groupIds.has(position.nodeId) && { groupId: groupIds.get(position.nodeId) }),
    }));
  return {
    type: 'vevavi.group.dropNode',
    sessionId,
    nodeId,
    position: { x, y },
    groupId: groupIds.get(nodeId),
    ...(others.length > 0 && { others }),
  };
}

function canvasPosition(positions: ReadonlyMap<string, Point>, groupId: string | undefined, position: Point): Point {
  const group = groupId ? positions.get(groupId) : undefined;
  return group ? add(group, position) : position;
}

const add = (one: Point, other: Point): Point => ({ x: one.x + other.x, y: one.y + other.y });

const withinCanvas = (coordinate: number) =>
  Math.max(-commandLimits.coordinate, Math.min(commandLimits.coordinate, coordinate));
