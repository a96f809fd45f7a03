import type { Point, Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import type { VevaviNodeMove } from '../../../../shared/contracts/vevavi.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import {
  COLLAPSED_VEVAVI_GROUP_SIZE,
  VEVAVI_GROUP_RESIZE_BOUNDS,
} from '../../../../shared/vevavi/vevavi-node-geometry.js';
import type { VevaviDocumentNode, VevaviNodeContentChange } from '../domain/vevavi-document.js';
import { wholeCoordinate } from '../domain/vevavi-position.js';
import { boundsOf, middleOf, overlapOf } from './rectangles.js';
import { nearestFreePosition, placementGap } from './vevavi-fragment-placement.js';
import {
  chosenLength,
  estimateVevaviNodeSize,
  resolveVevaviNodeSize,
  type VevaviNodeSizes,
} from './vevavi-node-size.js';

/** What a frame keeps from its cards on the left, the right and below: everywhere the same, so that they lie in its middle. */
const groupPadding = 38;
/** The least of that, where another card lies close by. */
export const leastPadding = 12;
const groupHeaderHeight = 54;
/** Where members can begin below the name of their group, if they have no titles. */
const leastHeaderHeight = 42;
/** Closer than this, cards that were put in order seem to touch the frame. */
export const roomInOrder = 8;
/** The least for the name of a new group and the titles of its cards. */
const leastTitledHeaderHeight = 44;
const titleHeight = 20;
/** What a new frame keeps from others above it, as long as it has more than the least header. */
const gapAboveHeader = 4;

/**
 * What to write so that the group encloses its active members, or some of them, and knows their number; undefined when it
 * does already. A frame that is preserved never shrinks, and grows only where these members stick out of it.
 */
export function fitVevaviGroup(
  group: VevaviDocumentNode,
  members: readonly VevaviDocumentNode[],
  {
    around = members,
    beside = [],
    measuredSizes,
    preserveFrame = true,
    leastRoom,
  }: {
    around?: readonly VevaviDocumentNode[];
    /** What a frame that is drawn anew leaves alone where it can. */
    beside?: readonly VevaviDocumentNode[];
    measuredSizes?: VevaviNodeSizes;
    preserveFrame?: boolean;
    /** What a preserved frame keeps from its cards at least. */
    leastRoom?: number;
  } = {},
): VevaviNodeContentChange | undefined {
  const { badge, ...data } = group.data;
  const cards = boundsOf(around.map((node) => memberBounds(node, measuredSizes)));
  const others = beside.map((node) =>
    node.kind === 'group' ? groupBounds(node) : titled(cardOf(node, measuredSizes)),
  );
  const frame = preserveFrame
    ? grownFrame({ ...group, ...frameSize(group) }, cards, leastRoom)
    : newFrame(cards, others);
  const { x, y, ...size } = around.length === 0 ? { x: group.x, y: group.y } : withLeastSize(frame);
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

/** A new frame reaches no farther over others than it has to. */
function newFrame(cards: Rectangle, others: readonly Rectangle[]): Rectangle {
  const [right, bottom] = [cards.x + cards.width, cards.y + cards.height];
  const isCloseBy = [
    { ...cards, x: cards.x - groupPadding, width: groupPadding },
    { ...cards, x: right, width: groupPadding },
    { ...cards, y: bottom, height: groupPadding },
  ].some((side) => coveredBy(side, others) > 0);
  const padding = isCloseBy ? leastPadding : groupPadding;
  const frame = withEdges({
    left: wholeCoordinate(cards.x - padding),
    top: wholeCoordinate(cards.y - headerHeightBelow(others, cards)),
    right: right + padding,
    bottom: bottom + padding,
  });
  // In the least width its cards lie in the middle, or to one side where it covers less of others then.
  const spare = Math.max(0, VEVAVI_GROUP_RESIZE_BOUNDS.minWidth - frame.width);
  const places = [spare / 2, 0, spare].map((toLeft) => ({
    ...frame,
    x: wholeCoordinate(frame.x - toLeft),
    width: frame.width + spare,
  }));
  return places.reduce((best, place) => (coveredBy(place, others) < coveredBy(best, others) ? place : best));
}

const coveredBy = (frame: Rectangle, others: readonly Rectangle[]) =>
  others.reduce((sum, other) => sum + overlapOf(other, frame), 0);

/** How much of the room above its cards the name of a new group takes. */
function headerHeightBelow(others: readonly Rectangle[], cards: Rectangle): number {
  const header = { ...cards, y: cards.y - groupHeaderHeight, height: groupHeaderHeight };
  // What reaches farther down lies beside the cards, and a lower head would not leave it free.
  const above = others.filter((other) => overlapOf(other, header) > 0 && other.y + other.height <= cards.y);
  const free = above.map(({ y, height }) => cards.y - (y + height) - gapAboveHeader);
  return Math.max(leastTitledHeaderHeight, Math.min(groupHeaderHeight, ...free));
}

function withLeastSize(frame: Rectangle): Rectangle {
  const { minWidth, minHeight } = VEVAVI_GROUP_RESIZE_BOUNDS;
  return { ...frame, width: Math.max(minWidth, frame.width), height: Math.max(minHeight, frame.height) };
}

const frameSize = ({ data }: VevaviDocumentNode): Size => ({
  width: chosenLength(data.width) ?? 0,
  height: chosenLength(data.height) ?? 0,
});

/**
 * The frame as it is, but for where the cards stick out of it, or come closer than `leastRoom`. There it keeps as much from them
 * as on its other sides.
 */
export function grownFrame({ x, y, width, height }: Rectangle, cards: Rectangle, leastRoom = 0): Rectangle {
  const [right, bottom] = [cards.x + cards.width, cards.y + cards.height];
  const isKept = (room: number) => room >= leastRoom;
  const [left, beside, below] = [cards.x - x, x + width - right, y + height - bottom];
  const padding = Math.max(leastPadding, Math.min(groupPadding, ...[left, beside, below].filter(isKept)));
  return withEdges({
    left: left < 0 ? wholeCoordinate(cards.x - padding) : x,
    top: cards.y < y ? wholeCoordinate(cards.y - groupHeaderHeight) : y,
    right: isKept(beside) ? x + width : right + padding,
    bottom: isKept(below) ? y + height : bottom + padding,
  });
}

const withEdges = ({ left, top, right, bottom }: Record<'left' | 'top' | 'right' | 'bottom', number>): Rectangle => ({
  x: left,
  y: top,
  width: wholeCoordinate(right - left),
  height: wholeCoordinate(bottom - top),
});

function cardOf(node: VevaviDocumentNode, measuredSizes?: VevaviNodeSizes): Rectangle {
  return { x: node.x, y: node.y, ...resolveVevaviNodeSize(node, measuredSizes) };
}

/** The card with its title, which stands above it. */
const titled = (card: Rectangle): Rectangle => ({
  ...card,
  y: card.y - titleHeight,
  height: card.height + titleHeight,
});

/** The draft of a text is larger than most texts, so it counts as a short one. */
export function memberBounds(node: VevaviDocumentNode, measuredSizes?: VevaviNodeSizes): Rectangle {
  const card = cardOf(node, measuredSizes);
  const isUnwritten = node.data.draft?.requestedKind === 'text';
  return isUnwritten
    ? { ...card, ...estimateVevaviNodeSize({ kind: node.kind, data: { title: '', fitsWords: true } }) }
    : card;
}

/** What moves as one: a group with its members, or a node that has no group. */
interface Unit {
  number: number;
  bounds: Rectangle;
  /** The first one stands in the corner. */
  nodes: [VevaviDocumentNode, ...VevaviDocumentNode[]];
}

/**
 * Where everything goes that the frames of these groups cover without its being a member, so that those who get room have
 * it: they stay where they can, and what has nothing to do with them stays as well. `nodes` are all active ones of the canvas.
 */
export function ejectCollidingNonMembers(
  nodes: readonly VevaviDocumentNode[],
  {
    groupIds,
    roomFor,
    measuredSizes,
  }: { groupIds: readonly string[]; roomFor: ReadonlySet<string>; measuredSizes?: VevaviNodeSizes },
): VevaviNodeMove[] {
  if (roomFor.size === 0) return [];
  const { units, groups } = unitsOf(nodes, measuredSizes);
  const getsRoom = (unit: Unit) => unit.nodes.some(({ id }) => roomFor.has(id));
  const inQuestion = [...new Set(groupIds)].flatMap((groupId) => groups.get(groupId) ?? []);
  const byRight = [...inQuestion.filter(getsRoom), ...inQuestion.filter((group) => !getsRoom(group))];
  // Made only when something has to move, which is rare.
  let occupied: RectangleGrid | undefined;
  for (const group of byRight) {
    const others = getsRoom(group) ? units : units.filter(getsRoom);
    for (const unit of others.filter((unit) => unit !== group && overlapOf(unit.bounds, group.bounds) > 0)) {
      occupied ??= new RectangleGrid(
        units.map(({ bounds }) => bounds),
        placementGap,
      );
      occupied.delete(unit.number);
      const position = nearestFreePosition(unit.bounds, unit.bounds, occupied, placementGap, lastCornerOf(unit));
      unit.bounds = { ...unit.bounds, ...position };
      occupied.set(unit.number, unit.bounds);
    }
  }
  return occupied ? units.flatMap(movesOf) : [];
}

function unitsOf(nodes: readonly VevaviDocumentNode[], measuredSizes?: VevaviNodeSizes) {
  const units: Unit[] = [];
  const groups = new Map<string, Unit>();
  for (const node of nodes) {
    if (isMember(node)) continue;
    const bounds = node.kind === 'group' ? groupBounds(node) : cardOf(node, measuredSizes);
    const unit: Unit = { number: units.length, bounds, nodes: [node] };
    units.push(unit);
    if (node.kind === 'group') groups.set(node.id, unit);
  }
  for (const node of nodes) if (isMember(node)) groups.get(node.groupId)?.nodes.push(node);
  return { units, groups };
}

function isMember(node: VevaviDocumentNode): node is VevaviDocumentNode & { groupId: string } {
  return node.kind !== 'group' && Boolean(node.groupId);
}

/** The group as it is drawn. */
export function groupBounds(group: Pick<VevaviDocumentNode, 'id' | 'kind' | 'x' | 'y' | 'data'>): Rectangle {
  const size = group.data.collapsed ? COLLAPSED_VEVAVI_GROUP_SIZE : estimateVevaviNodeSize(group);
  return { x: group.x, y: group.y, ...size };
}

/** The group as it is when it is open. */
export const unfolded = (group: VevaviDocumentNode): VevaviDocumentNode =>
  group.data.collapsed ? { ...group, data: { ...group.data, collapsed: false } } : group;

/** The upper ones last, as pages draw them. */
export function openGroups(nodes: readonly VevaviDocumentNode[]): VevaviDocumentNode[] {
  const layer = ({ data }: VevaviDocumentNode) => data.openLayer ?? 0;
  return nodes
    .filter(({ kind, data }) => kind === 'group' && !data.collapsed)
    .sort((one, other) => layer(one) - layer(other) || one.x + one.y - other.x - other.y);
}

/** The cards together, moved by as little as brings the middles of all into the frame. As they are where it is too small. */
export function broughtInto(frame: Rectangle, cards: readonly Rectangle[]): readonly Rectangle[] {
  const middles = boundsOf(cards.map((card) => ({ ...middleOf(card), width: 0, height: 0 })));
  if (middles.width > frame.width || middles.height > frame.height) return cards;
  // Places are rounded later.
  const way = (at: number, length: number, from: number, room: number) =>
    Math.max(from + 1, Math.min(at, from + room - length - 1)) - at;
  const across = way(middles.x, middles.width, frame.x, frame.width);
  const down = way(middles.y, middles.height, frame.y, frame.height);
  return cards.map((card) => ({ ...card, x: card.x + across, y: card.y + down }));
}

/** Where members can begin in the frame, below its name. */
export function cornerInGroup(group: Point): Point {
  return { x: group.x + leastPadding, y: group.y + leastHeaderHeight };
}

/** Where members lie wholly in the frame, with their titles below its name. */
export function roomInGroup({ x, y, width, height }: Rectangle): Rectangle {
  return {
    x: x + leastPadding,
    y: y + leastTitledHeaderHeight,
    width: Math.max(0, width - 2 * leastPadding),
    height: Math.max(0, height - leastTitledHeaderHeight - leastPadding),
  };
}

/** What a card beside others covers that lies neither wholly in the group nor beside it: of a collapsed one, all. */
export function groupEdges(group: VevaviDocumentNode): Rectangle[] {
  const frame = groupBounds(group);
  if (group.data.collapsed) return [frame];
  const { x, y, width, height } = frame;
  return [
    { x, y, width, height: groupHeaderHeight - placementGap },
    { x, y: y + height - 1, width, height: 1 },
    { x, y, width: 1, height },
    { x: x + width - 1, y, width: 1, height },
  ];
}

/** How far the corners of the nodes lie from that of the unit. */
function lastCornerOf({ nodes }: Unit): Point {
  const { width, height } = boundsOf(nodes.map(({ x, y }) => ({ x, y, width: 0, height: 0 })));
  return { x: width, y: height };
}

function movesOf({ bounds, nodes }: Unit): VevaviNodeMove[] {
  const [dx, dy] = [bounds.x - nodes[0].x, bounds.y - nodes[0].y];
  return dx === 0 && dy === 0 ? [] : nodes.map(({ id, x, y }) => ({ nodeId: id, x: x + dx, y: y + dy }));
}
