import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { isContentNode } from '../../../../shared/contracts/is-content-node.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { overlapOf } from './rectangles.js';
import { placementGap } from './vevavi-fragment-placement.js';
import { groupBounds, leastPadding } from './vevavi-group-frames.js';
import { resolveVevaviNodeSize, type VevaviNodeSizes } from './vevavi-node-size.js';

/** A card that gets another size. */
export interface GrowingCard {
  node: VevaviDocumentNode;
  from: Rectangle;
  to: Rectangle;
}

/** How near a card may come to others. */
export interface Clearance {
  beside: number;
  /** The usual gap leaves the title free of what lies below. */
  below: number;
}

/** The usual one first. The closer ones are for texts that would be cut off otherwise. */
export const clearances: readonly [Clearance, ...Clearance[]] = [
  { beside: placementGap, below: placementGap },
  { beside: 8, below: placementGap },
  { beside: placementGap, below: 2 },
  { beside: 8, below: 2 },
];

/** What the card comes to cover, which are other cards, collapsed groups and the frames of groups to which it does not belong. */
export function newlyCovered(
  { node, from, to }: GrowingCard,
  nodes: readonly VevaviDocumentNode[],
  measuredSizes: VevaviNodeSizes,
  gap = placementGap,
): Rectangle[] {
  if (to.width <= from.width && to.height <= from.height) return [];
  const collapsedIds = new Set(nodes.flatMap(({ id, data }) => (data.collapsed ? id : [])));
  const others = nodes.flatMap((other): Rectangle | [] => {
    if (other.id === node.id || other.id === node.groupId || collapsedIds.has(other.groupId ?? '')) return [];
    if (other.kind === 'group') return groupBounds(other);
    return isContentNode(other) ? { x: other.x, y: other.y, ...resolveVevaviNodeSize(other, measuredSizes) } : [];
  });
  return others.filter((other) => overlapOf(withGapAbove(other, gap), to) > 0 && overlapOf(other, from) === 0);
}

/** The title of a card stands there. */
const withGapAbove = (card: Rectangle, gap: number): Rectangle => ({
  ...card,
  y: card.y - gap,
  height: card.height + gap,
});

/** How high the card can become before it reaches what lies below, or leaves the frame. It never gets lower for that. */
export function heightAbove(
  covered: readonly Rectangle[],
  { from, to }: GrowingCard,
  { below: gap }: Clearance,
  frame?: Rectangle,
): number {
  const below = covered.filter(({ y }) => y >= from.y + from.height);
  const edge = frame ? frame.y + frame.height - leastPadding : Infinity;
  const end = below.reduce((highest, { y }) => Math.min(highest, y - gap), edge);
  return Math.min(to.height, Math.max(from.height, end - from.y));
}

/** How wide the card can become beside what lies to the right, or in the frame. It never gets narrower for that. */
export function widthBeside(
  { node, from, to }: GrowingCard,
  nodes: readonly VevaviDocumentNode[],
  measuredSizes: VevaviNodeSizes,
  gap: Clearance,
  frame?: Rectangle,
): number {
  const withGap = { ...to, width: to.width + gap.beside };
  const beside = newlyCovered({ node, from, to: withGap }, nodes, measuredSizes, gap.below).filter(
    ({ x }) => x >= from.x + from.width,
  );
  const edge = frame ? frame.x + frame.width - leastPadding : Infinity;
  const end = beside.reduce((nearest, { x }) => Math.min(nearest, x - gap.beside), edge);
  return Math.min(to.width, Math.max(from.width, end - from.x));
}
