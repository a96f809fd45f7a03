import type { Point, Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import { liesInFrame } from '../../../../shared/vevavi/lies-in-frame.js';
import { titleHeight } from '../../../../shared/vevavi/room-in-sight.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import type { CanvasInSight, Wish } from './canvas-in-sight.js';
import { freeBeside } from './places-at-hand.js';
import { inRows, resultsInRow } from './places-in-order.js';
import { boundsOf, overlapOf } from './rectangles.js';
import { groupBounds, openGroups, roomInGroup } from './vevavi-group-frames.js';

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
  const near = node.data.draft
    ? ([{ x, y }, facing].find((place) => isFree(place, withGap)) ??
      [{ x, y }, facing].find((place) => isFree(place)) ??
      freeBeside({ x, y, ...size }, { taken, group: frame }))
    : placeOfNext(others, { card: draft, size, groupId: node.groupId, frame });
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

/**
 * Where a card goes on that gets another picture. It keeps its upper left corner, and gives way only if one of another shape
 * would cover cards there, or stick out of its group although that has room for it, or reach into the next one.
 */
function placeOfNext(
  others: CanvasInSight,
  { card, size, groupId, frame }: { card: Rectangle; size: Size; groupId?: string; frame?: Rectangle },
): Point | undefined {
  const { x, y, width, height } = card;
  const corner = { x, y };
  const taken = others.taken(groupId);
  const cards = others.taken(...openGroups(others.groups).map(({ id }) => id));
  const next = { ...corner, ...size };
  const isClear = (place: Rectangle, of = taken) => of.every((other) => overlapOf(other, place) === 0);
  const grows = { right: size.width > width, down: size.height > height };
  if ((!grows.right && !grows.down) || !isClear(card, cards)) return corner;
  // Only where it grows, it can come too close to others.
  const withGap = {
    ...next,
    width: size.width + (grows.right ? leastGap : 0),
    height: size.height + (grows.down ? titleHeight : 0),
  };
  const sticksOut = frame && isWithin(frame, card) && !isWithin(frame, next);
  if (!sticksOut && isClear(withGap)) return corner;
  const whole = freeBeside(next, { taken, group: frame, inside: frame && roomInGroup(frame) });
  if (whole || isClear(next)) return whole ?? corner;
  const apart = frame && apartFromNext(next, frame, taken);
  if (apart && isClear({ ...next, ...apart }, cards)) return apart;
  return isClear(next, cards) ? corner : freeBeside(next, { taken: cards, group: frame });
}

const isWithin = (frame: Rectangle, card: Rectangle) => overlapOf(frame, card) >= card.width * card.height - 1;

/** Moved up or to the left by as much as it reaches over others, as far as the name of its group leaves room for its title. */
function apartFromNext(card: Rectangle, frame: Rectangle, others: readonly Rectangle[]): Point {
  const covered = others.filter((other) => overlapOf(other, card) > 0);
  const above = Math.min(...covered.filter(({ y }) => y > card.y).map(({ y }) => y - card.height), card.y);
  const beside = covered.filter(({ x, y }) => y <= card.y && x > card.x);
  const before = Math.min(...beside.map(({ x }) => x - card.width), card.x);
  const least = roomInGroup(frame);
  return { x: Math.max(before, Math.min(card.x, least.x)), y: Math.max(above, Math.min(card.y, least.y)) };
}
