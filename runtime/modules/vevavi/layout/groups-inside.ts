/*
 * Tidies the members of each open group and grows its frame to fit them. Groups are handled one
 * after another over a shared map of where cards stand, so a later group is lined up with the
 * places that earlier ones have just received. Member places are then kept as offsets from the
 * frame's corner, which lets a caller lay out the groups as blocks first and ask `positionsIn` for
 * the members afterwards.
 */
import type { Point } from '../../../../shared/contracts/foundation.js';
import type { VevaviNode, VevaviNodeMove } from '../../../../shared/contracts/vevavi.js';
import type { GroupContents } from './kept-level.js';
import type { PictureBlocks } from './pictures-as-blocks.js';
import { boundsOf, grownBy, overlapOf } from './rectangles.js';
import { withoutLoss } from './tidiest-order.js';
import { linedCard, tidyInPlace } from './tidy-in-place.js';
import { cornerInGroup, groupBounds, grownFrame, roomInOrder } from './vevavi-group-frames.js';
import { vevaviCard } from './vevavi-layout-coordinates.js';
import type { VevaviNodeSizes } from './vevavi-node-size.js';

export function nodesAt(places: readonly VevaviNodeMove[], nodes: readonly VevaviNode[]): VevaviNode[] {
  // Nodes without a move keep their position; of two moves for one node, the last counts.
  const positions = new Map(places.map(({ nodeId, x, y }) => [nodeId, { x, y }]));
  return nodes.map((node) => ({ ...node, position: positions.get(node.id) ?? node.position }));
}

export const frameOf = (group: VevaviNode) => groupBounds({ ...group, ...group.position });

/** Where the members begin that lie in the frame. */
export function roomAmong(group: VevaviNode, members: readonly VevaviNode[]): Point {
  const corner = cornerInGroup({ ...group, ...group.position });
  const firstOf = (start: number, starts: readonly number[]) => {
    // Members before the corner are passed over: with a corner at 20 and members at 12, 36 and 80,
    // the result is 36. Both axes are searched separately, so the point need not be the corner of
    // a single card.
    const within = starts.filter((value) => value >= start);
    return within.length > 0 ? Math.min(...within) : start;
  };
  return {
    x: firstOf(
      corner.x,
      members.map(({ position }) => position.x),
    ),
    y: firstOf(
      corner.y,
      members.map(({ position }) => position.y),
    ),
  };
}

/** How far from a group people look for what stands in line with its cards. */
const farthestAround = 420;

/**
 * All open groups, tidied inside, with frames that have grown where this needs more room. What stood exactly in line with cards
 * in other groups or beside the frame stays so.
 */
export function groupsInside(
  pictures: PictureBlocks,
  cards: readonly VevaviNode[],
  sizes: Record<'blocks' | 'cards', VevaviNodeSizes>,
) {
  const widths = new Map(cards.map((node) => [node.id, vevaviCard(node, sizes.cards).width]));
  const placesIn = new Map<string, VevaviNodeMove[]>();
  const standing = new Map(
    pictures.nodes
      .filter(({ kind }) => kind !== 'group')
      .map((node) => [node.id, linedCard(node, { sizes: sizes.blocks, widths })]),
  );
  const besideOthers = (members: readonly VevaviNode[], positions: readonly VevaviNodeMove[]) => {
    const before = members.map(({ id }) => standing.get(id)!);
    // Matched by index, so the positions must come in the order of the members.
    const after = positions.map(({ x, y }, at) => ({ ...before[at]!, x, y }));
    // Spans the old and new places, so neighbours of either are taken into account.
    const near = grownBy(farthestAround, boundsOf([...before, ...after]));
    const around = [...standing.values()].filter((card) => !before.includes(card) && overlapOf(card, near) > 0);
    const placed = withoutLoss(before, after, around);
    // Must happen before the next group is handled, as that reads its surroundings from here.
    for (const card of placed) standing.set(card.nodeId, card);
    return placed.map(({ nodeId, x, y }) => ({ nodeId, x: Math.round(x), y: Math.round(y) }));
  };
  const nodes = pictures.nodes.map((group): VevaviNode => {
    if (group.kind !== 'group' || group.data.collapsed) return group;
    const members = pictures.nodes.filter(({ groupId }) => groupId === group.id);
    if (members.length === 0) return group;
    const room = roomAmong(group, members);
    const tidy = tidyInPlace({ nodes: members, edges: [], measuredSizes: sizes.blocks }, { room, widths });
    const places = pictures.withParts(besideOthers(members, tidy.positions));
    // The frame has to hold the cards in their own sizes, so these are measured here instead of
    // the blocks.
    const placed = nodesAt(
      places,
      cards.filter(({ groupId }) => groupId === group.id),
    );
    const frame = frameOf(group);
    const bounds = boundsOf(placed.map((node) => vevaviCard(node, sizes.cards)));
    const { width, height } = grownFrame(frame, bounds, roomInOrder);
    placesIn.set(
      group.id,
      places.map(({ nodeId, x, y }) => ({ nodeId, x: x - frame.x, y: y - frame.y })),
    );
    // The position stays as it was, so offsets from the frame's corner still hold: a member at 140
    // in a frame at 100 is kept as 40, and goes to 340 when the group moves to 300.
    return { ...group, data: { ...group.data, width, height } };
  });
  // Takes sizes from the standing cards but places from the offsets; ids that have no standing
  // card are left out. Collapsed and empty groups get no entry.
  const contents: GroupContents = new Map(
    [...placesIn].map(([groupId, places]) => [
      groupId,
      places.flatMap(({ nodeId, x, y }) => (standing.has(nodeId) ? { ...standing.get(nodeId)!, x, y } : [])),
    ]),
  );
  return {
    nodes,
    widths,
    contents,
    /** Where the members go when their groups stand here. */
    positionsIn: (groups: readonly VevaviNodeMove[]): VevaviNodeMove[] =>
      groups.flatMap((group) =>
        (placesIn.get(group.nodeId) ?? []).map(({ nodeId, x, y }) => ({ nodeId, x: x + group.x, y: y + group.y })),
      ),
  };
}
