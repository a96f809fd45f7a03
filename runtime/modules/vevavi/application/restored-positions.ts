import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import { isContentNode } from '../../../../shared/contracts/is-content-node.js';
import { liesInFrame } from '../../../../shared/vevavi/lies-in-frame.js';
import { liesOn } from '../../../../shared/vevavi/lies-on.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import { RoomInSight } from '../../../../shared/vevavi/room-in-sight.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { positionWithinVevavi } from '../domain/vevavi-position.js';
import { placeInFrame } from '../layout/place-in-frame.js';
import { boundsOf, grownBy, overlapOf } from '../layout/rectangles.js';
import { nearestFreePosition, placementGap } from '../layout/vevavi-fragment-placement.js';
import { groupBounds, unfolded } from '../layout/vevavi-group-frames.js';
import { graphComponents } from '../layout/vevavi-layout-layers.js';
import { nodeBounds } from './node-bounds.js';

export interface RestoredPlaces {
  positions: ReadonlyMap<string, Point>;
  /** What has got another place in the group to which it belongs. The frame may have to grow around it. */
  movedInGroupIds: readonly string[];
  /** What has found no room there. */
  leftGroupIds: readonly string[];
}

/**
 * Where nodes go that come back: to where they were, or else to free room close by, in their group or else in sight if they were.
 * Those that lay close together still do. A title comes back on its picture, and a picture under its title.
 */
export function restoredPositions(
  active: readonly VevaviDocumentNode[],
  restored: readonly VevaviDocumentNode[],
  view?: Rectangle,
): RestoredPlaces {
  const ownGroupIds = new Set(restored.map(({ groupId }) => groupId));
  // A group opens when one of its cards comes back.
  const groups = active
    .filter(({ kind }) => kind === 'group')
    .map((group) => (ownGroupIds.has(group.id) ? unfolded(group) : group));
  const foldedIds = new Set(groups.flatMap(({ id, data }) => (data.collapsed ? id : [])));
  const cards = active.filter((node) => isContentNode(node) && !foldedIds.has(node.groupId ?? ''));
  const places = cards.map(nodeBounds);
  const grid = new RectangleGrid(places);
  const frames = groups.map((group) => ({ id: group.id, ...groupBounds(group) }));
  const groupIds = new Set([...active, ...restored].flatMap(({ id, kind }) => (kind === 'group' ? id : [])));

  const isTaken = (node: VevaviDocumentNode) => {
    if (!isContentNode(node)) return false;
    const card = asLaid(node);
    const own = frames.find(({ id }) => id === node.groupId);
    // A long text may end far below the frame in which it begins. Otherwise that has gone elsewhere since.
    const begin = { ...card, width: 0, height: 0 };
    if (own && !liesInFrame(card, own) && !liesInFrame(begin, own)) return true;
    const isCovered = grid
      .numbersAt(grownBy(-hardlyCovered, card))
      .some((number) => !belongTogether(card, asLaid(cards[number]!)));
    // A card belongs to the group in whose frame it lies. One that does not was there before the frame.
    return isCovered || (!groupIds.has(node.groupId ?? '') && frames.some((frame) => liesInFrame(card, frame)));
  };

  const positions = new Map(restored.map(({ id, x, y }) => [id, positionWithinVevavi({ x, y })]));
  const [movedInGroupIds, leftGroupIds]: [string[], string[]] = [[], []];
  const parts = closeTogether(restored);
  const displaced = parts.filter((part) => part.some(isTaken));
  if (displaced.length === 0) return { positions, movedInGroupIds, leftGroupIds };
  const occupied: LaidPart[] = [
    ...cards.map(({ groupId }, at) => ({ groupId, bounds: places[at]! })),
    ...parts
      .filter((part) => !displaced.includes(part))
      .flatMap((part) => part.map((node) => ({ groupId: node.groupId, bounds: boundsOfNode(node) }))),
  ];
  for (const part of displaced) {
    const openIds = new Set(part.map(({ groupId }) => groupId));
    const block = boundsOf(part.map(boundsOfNode));
    const own = openIds.size === 1 ? frames.find(({ id }) => openIds.has(id)) : undefined;
    const inGroup = own && placeInGroup(block, own, { occupied, frames });
    const others = [
      ...occupied.map(({ bounds }) => bounds),
      ...frames.filter((frame) => frame === own || !openIds.has(frame.id)),
    ];
    const inSight =
      !inGroup && view && overlapOf(block, view) > 0
        ? new RoomInSight({ visibleBounds: view, zoom: 1 }, others).find([block], { ...block, isByUser: true })
        : undefined;
    const place =
      inGroup ?? inSight ?? nearestFreePosition(block, block, new RectangleGrid(others, placementGap), placementGap);
    for (const { id, x, y } of part) {
      positions.set(id, positionWithinVevavi({ x: x - block.x + place.x, y: y - block.y + place.y }));
      if (own) (inGroup ? movedInGroupIds : leftGroupIds).push(id);
    }
    occupied.push({ groupId: inGroup && own?.id, bounds: { ...block, ...place } });
  }
  return { positions, movedInGroupIds, leftGroupIds };
}

interface LaidPart {
  groupId?: string;
  bounds: Rectangle;
}

type Frame = Rectangle & { id: string };

function placeInGroup(
  block: Rectangle,
  own: Frame,
  { occupied, frames }: { occupied: readonly LaidPart[]; frames: readonly Frame[] },
): Point | undefined {
  const boundsWhere = (isMember: boolean) =>
    occupied.flatMap(({ groupId, bounds }) => ((groupId === own.id) === isMember ? bounds : []));
  const others = [...boundsWhere(false), ...frames.filter((frame) => frame !== own)];
  return placeInFrame(block, own, { members: boundsWhere(true), others });
}

/** A few pixels at the edge of a card hide nothing. */
const hardlyCovered = 4;

const boundsOfNode = (node: VevaviDocumentNode): Rectangle =>
  node.kind === 'group' ? groupBounds(node) : nodeBounds(node);

const asLaid = (node: VevaviDocumentNode) => {
  const { x, y, width, height } = nodeBounds(node);
  return { x, y, width, height, isText: node.kind === 'instruction' };
};

type LaidCard = ReturnType<typeof asLaid>;

/** Whether one was put on the other, as a title on a picture, and does not only reach over its edge. */
const belongTogether = (one: LaidCard, other: LaidCard) => isUpon(one, other) || isUpon(other, one);
const isUpon = (card: LaidCard, ground: LaidCard) =>
  !ground.isText && liesOn(card, ground) && liesInFrame(card, ground);

/** The nodes in parts that lay apart from one another. */
function closeTogether(nodes: readonly VevaviDocumentNode[]): VevaviDocumentNode[][] {
  const places = nodes.map(boundsOfNode);
  const grid = new RectangleGrid(places);
  const links = nodes.flatMap(({ id }, at) =>
    grid.numbersAt(grownBy(placementGap, places[at]!)).map((other) => ({ source: id, target: nodes[other]!.id })),
  );
  const byId = new Map(nodes.map((node) => [node.id, node]));
  return graphComponents([...byId.keys()], links).map((part) => part.map((id) => byId.get(id)!));
}
