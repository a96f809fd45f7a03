import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import type { VevaviNodeMove } from '../../../../shared/contracts/vevavi.js';
import {
  COLLAPSED_VEVAVI_GROUP_SIZE,
  VEVAVI_GROUP_RESIZE_BOUNDS,
} from '../../../../shared/vevavi/vevavi-node-geometry.js';
import type { VevaviDocumentNode, VevaviNodeContentChange } from '../domain/vevavi-document.js';
import { wholeCoordinate } from '../domain/vevavi-position.js';
import { RectangleGrid } from './rectangle-grid.js';
import { boundsOf, grownBy, overlapOf } from './rectangles.js';
import { nearestFreePosition, placementGap } from './vevavi-fragment-placement.js';
import {
  chosenLength,
  estimateVevaviNodeSize,
  resolveVevaviNodeSize,
  type VevaviNodeSizes,
} from './vevavi-node-size.js';

const groupPaddingX = 38;
const groupHeaderHeight = 54;
const groupPaddingBottom = 38;

/**
 * What to write so that the group encloses its active members and knows their number; undefined when it does already.
 * A frame that is preserved grows where it must, and never shrinks.
 */
export function fitVevaviGroup(
  group: VevaviDocumentNode,
  members: readonly VevaviDocumentNode[],
  { measuredSizes, preserveFrame = true }: { measuredSizes?: VevaviNodeSizes; preserveFrame?: boolean } = {},
): VevaviNodeContentChange | undefined {
  const { badge, ...data } = group.data;
  const { x, y, ...size } =
    members.length > 0
      ? frameAround(boundsOf(members.map((node) => cardOf(node, measuredSizes))), preserveFrame ? group : undefined)
      : { x: group.x, y: group.y };
  const fitted = { ...data, ...size, groupMemberCount: members.length };
  const isUnchanged =
    badge === undefined &&
    x === group.x &&
    y === group.y &&
    fitted.width === data.width &&
    fitted.height === data.height &&
    fitted.groupMemberCount === data.groupMemberCount;
  return isUnchanged ? undefined : { nodeId: group.id, kind: group.kind, x, y, data: fitted };
}

function frameAround(cards: Rectangle, preserved: VevaviDocumentNode | undefined): Rectangle {
  let left = wholeCoordinate(cards.x - groupPaddingX);
  let top = wholeCoordinate(cards.y - groupHeaderHeight);
  let right = cards.x + cards.width + groupPaddingX;
  let bottom = cards.y + cards.height + groupPaddingBottom;
  if (preserved) {
    const { x, y, data } = preserved;
    left = Math.min(left, x);
    top = Math.min(top, y);
    right = Math.max(right, x + (chosenLength(data.width) ?? 0));
    bottom = Math.max(bottom, y + (chosenLength(data.height) ?? 0));
  }
  const { minWidth, minHeight } = VEVAVI_GROUP_RESIZE_BOUNDS;
  return {
    x: left,
    y: top,
    width: Math.max(minWidth, wholeCoordinate(right - left)),
    height: Math.max(minHeight, wholeCoordinate(bottom - top)),
  };
}

function cardOf(node: VevaviDocumentNode, measuredSizes?: VevaviNodeSizes): Rectangle {
  return { x: node.x, y: node.y, ...resolveVevaviNodeSize(node, measuredSizes) };
}

/** What moves as one: a group with its members, or a node that has no group. */
interface Unit {
  bounds: Rectangle;
  nodes: VevaviDocumentNode[];
}

/**
 * Where everything goes that the frames of these groups have come to cover without its being a member. `nodes` are all
 * active ones of the canvas.
 */
export function ejectFromVevaviGroups(
  nodes: readonly VevaviDocumentNode[],
  groupIds: readonly string[],
  measuredSizes?: VevaviNodeSizes,
): VevaviNodeMove[] {
  const { units, groups } = unitsOf(nodes, measuredSizes);
  const moves = new Map<string, VevaviNodeMove>();
  // Made only when something has to move, which is rare.
  let occupied: RectangleGrid | undefined;
  for (const groupId of new Set(groupIds)) {
    const group = groups.get(groupId);
    if (!group) continue;
    for (const [number, unit] of units.entries()) {
      const { x, y } = unit.bounds;
      if (unit === group || overlapOf(unit.bounds, group.bounds) === 0) continue;
      occupied ??= new RectangleGrid(units.map(({ bounds }) => grownBy(placementGap, bounds)));
      occupied.delete(number);
      const corner = nearestFreePosition(unit.bounds, unit.bounds, occupied, placementGap);
      unit.bounds = { ...unit.bounds, ...corner };
      occupied.set(number, grownBy(placementGap, unit.bounds));
      if (corner.x === x && corner.y === y) continue;
      for (const node of unit.nodes) {
        const from = moves.get(node.id) ?? node;
        moves.set(node.id, { nodeId: node.id, x: from.x + corner.x - x, y: from.y + corner.y - y });
      }
    }
  }
  return [...moves.values()];
}

function unitsOf(nodes: readonly VevaviDocumentNode[], measuredSizes?: VevaviNodeSizes) {
  const units: Unit[] = [];
  const groups = new Map<string, Unit>();
  for (const node of nodes) {
    if (node.kind === 'group') {
      const unit = { bounds: groupBounds(node), nodes: [node] };
      units.push(unit);
      groups.set(node.id, unit);
    } else if (!node.groupId) units.push({ bounds: cardOf(node, measuredSizes), nodes: [node] });
  }
  for (const node of nodes) if (node.groupId) groups.get(node.groupId)?.nodes.push(node);
  return { units, groups };
}

function groupBounds(group: VevaviDocumentNode): Rectangle {
  const size = group.data.collapsed ? COLLAPSED_VEVAVI_GROUP_SIZE : estimateVevaviNodeSize(group);
  return { x: group.x, y: group.y, ...size };
}
