import { commandLimits } from '../../../shared/contracts/command-limits.js';
import type { Point, Rectangle, Size } from '../../../shared/contracts/foundation.js';
import type { PageCommand } from '../../../shared/contracts/runtime-commands.js';
import type { VevaviNode, VevaviNodeMove } from '../../../shared/contracts/vevavi.js';
import { COLLAPSED_VEVAVI_GROUP_SIZE } from '../../../shared/vevavi/vevavi-node-geometry.js';
import { isInside } from './rectangles.js';

/** A card as the graph view reports it: members are placed relative to their group. */
export interface DraggedNode {
  id: string;
  position: Point;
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

/** About the middle of a card's title, which is what people aim with. */
const probeOffset = { x: 90, y: 48 };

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

/** The group that the card would go into, or nothing when the drop would not change its group. */
export function groupDropTarget(
  index: GroupAssignmentIndex,
  node: DraggedNode,
  probePoint?: Point,
): GroupDropAssignment | undefined {
  if (!index.assignableNodeIds.has(node.id)) return undefined;
  const currentGroupId = index.groupByNodeId.get(node.id);
  const place = canvasPosition(index.positionByNodeId, currentGroupId, node.position);
  const probe = probePoint ?? add(place, probeOffset);
  const { x, y } = index.positionByNodeId.get(node.id) ?? place;
  const probeBefore = add(probe, { x: x - place.x, y: y - place.y });
  const under = index.targets.filter((target) => isInside(target, probe));
  // Within its own group, a card goes into no other one in which it has lain all along.
  const own = under.find(({ id }) => id === currentGroupId);
  const groupId = under.findLast((target) => !own || target === own || !isInside(target, probeBefore))?.id;
  return groupId === currentGroupId ? undefined : { nodeId: node.id, groupId };
}

/**
 * Which of the dragged cards change their group. Into one they all follow the card under the pointer; else each goes by its
 * own place. Taken hold of between the cards, none lies under the pointer.
 */
export function groupAssignments(
  index: GroupAssignmentIndex,
  dragged: readonly DraggedNode[],
  pointed?: { nodeId: string; probe?: Point },
): GroupDropAssignment[] {
  const held = pointed && dragged.find(({ id }) => id === pointed.nodeId);
  const target = held && groupDropTarget(index, held, pointed.probe);
  return dragged.flatMap((node) => {
    if (node === held) return target ?? [];
    if (!target?.groupId) return groupDropTarget(index, node) ?? [];
    const joins = index.assignableNodeIds.has(node.id) && index.groupByNodeId.get(node.id) !== target.groupId;
    return joins ? { nodeId: node.id, groupId: target.groupId } : [];
  });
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
