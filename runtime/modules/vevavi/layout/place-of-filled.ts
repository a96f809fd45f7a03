import type { Point, Size } from '../../../../shared/contracts/foundation.js';
import { liesInFrame } from '../../../../shared/vevavi/lies-in-frame.js';
import { titleHeight } from '../../../../shared/vevavi/room-in-sight.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import type { CanvasInSight, Wish } from './canvas-in-sight.js';
import { freeBeside } from './places-at-hand.js';
import { inRows, resultsInRow } from './places-in-order.js';
import { boundsOf, overlapOf } from './rectangles.js';
import { groupBounds } from './vevavi-group-frames.js';

/** Closer, two cards look like one. */
const leastGap = 8;

/**
 * Where a card lies once it has its content, the first of these sizes. A draft mostly gets another size by that, and keeps its
 * upper left corner. Where it would grow over other cards or their titles, it rather keeps the edge that faces its sources, or
 * gives way, and goes to where all results have room if there is none.
 */
export function placeOfFilled(
  canvas: CanvasInSight,
  {
    node,
    sizes,
    sourceNodeIds,
  }: { node: VevaviDocumentNode; sizes: readonly Size[]; sourceNodeIds: readonly string[] },
): Point {
  const draft = canvas.boundsOf(node);
  const { x, y, width, height } = draft;
  if (!node.data.draft) return { x, y };
  const size = sizes[0]!;
  const others = canvas.without(node.id);
  const taken = others.taken(node.groupId);
  const isFree = (place: Point, { width, height } = size) =>
    taken.every((other) => overlapOf(other, { ...place, width, height }) === 0);
  const sources = others.nodes.filter(({ id }) => sourceNodeIds.includes(id));
  const source = sources.length > 0 ? boundsOf(sources.map((other) => canvas.boundsOf(other))) : draft;
  const facing = {
    x: source.x >= x + width ? x + width - size.width : x,
    y: source.y >= y + height ? y + height - size.height : y,
  };
  const frame = canvas.groups.filter(({ id }) => id === node.groupId).map(groupBounds)[0];
  const withGap = { width: size.width + leastGap, height: size.height + titleHeight };
  const near =
    [{ x, y }, facing].find((place) => isFree(place, withGap)) ??
    [{ x, y }, facing].find((place) => isFree(place)) ??
    freeBeside({ x, y, ...size }, { taken, group: frame });
  // Who has laid the draft upon others wants it there.
  if (near || !isFree(draft, draft)) return near ?? { x, y };
  const block = boundsOf(inRows(sizes, draft, resultsInRow));
  const wish: Wish = {
    places: [draft],
    card: { ...block, isByUser: true },
    near: [{ id: node.id, groupId: node.groupId, ...draft }],
  };
  const room = others.roomBeside(wish) ?? others.nearestRoom(wish);
  return !frame || liesInFrame({ ...block, ...room }, frame) ? room : { x, y };
}
