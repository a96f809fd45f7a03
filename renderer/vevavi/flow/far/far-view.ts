import type { DrawnEdge, ProjectedNode } from '../../context/projected-node.js';
import { overlaps } from '../../rules/rectangles.js';

// From far away a large canvas shows thousands of cards. As elements they would take the browser seconds to make and
// many frames to move; so they are painted as one picture, and only the cards that the user is busy with are elements.

/**
 * How many cards in view lead to another way of drawing: with more than the first they are painted, with fewer than the
 * second they are elements again.
 */
const cardsInView = { toPaint: 260, toDraw: 180 };

export function isFarView(count: number, wasFar: boolean): boolean {
  return count > (wasFar ? cardsInView.toDraw : cardsInView.toPaint);
}

/** The cards that are elements while all others are painted. */
export type DrawnCards = ReadonlySet<string>;

/** Far away there are none but those that the user is busy with. */
export const noCards: DrawnCards = new Set();

/** The selection is shown as elements up to here; a larger one is painted like everything else. */
const mostDrawnSelected = 60;

const paintedCards = new WeakMap<ProjectedNode, ProjectedNode>();
const allPainted = new WeakSet<object>();

/** Whether the graph view leaves the card out because it is painted. */
export function isPainted(node: object): boolean {
  return allPainted.has(node);
}

/** Whether the card lies in a collapsed group. Painted cards are hidden as well, but the user sees them. */
export function isTuckedAway(node: Pick<ProjectedNode, 'hidden'>): boolean {
  return node.hidden === true && !isPainted(node);
}

/** The nodes as the graph view gets them while cards are painted. Groups are few, and name the places of the canvas. */
export function withPaintedCards(nodes: ProjectedNode[], drawn: DrawnCards, pointedNodeId?: string): ProjectedNode[] {
  const selectedCount = nodes.reduce((count, { selected }) => count + (selected ? 1 : 0), 0);
  const isBusy = ({ id, selected, dragging }: ProjectedNode) =>
    id === pointedNodeId || ((selected || dragging) && selectedCount <= mostDrawnSelected);
  const parents = new Map(nodes.flatMap(({ id, data, position }) => (data.kind === 'group' ? [[id, position]] : [])));
  const placed = ({ parentId = '', position, measured, zIndex = 0 }: ProjectedNode, index: number) => {
    const { x, y } = parents.get(parentId) ?? { x: 0, y: 0 };
    const place = { x: position.x + x, y: position.y + y, width: 0, height: 0, ...measured };
    return { ...place, level: zIndex * nodes.length + index };
  };
  const busy = nodes.flatMap((node, index) => (isBusy(node) && node.data.kind !== 'group' ? placed(node, index) : []));
  // Elements cover all that is painted.
  const liesOnBusy = (node: ProjectedNode, index: number) => {
    const card = busy.length > 0 && placed(node, index);
    return card && busy.some((ground) => ground.level < card.level && overlaps(ground, card));
  };
  return nodes.map((node, index) => {
    const { id, data, hidden } = node;
    const isElement = data.kind === 'group' || hidden || drawn.has(id) || isBusy(node) || liesOnBusy(node, index);
    return isElement ? node : painted(node);
  });
}

function painted(node: ProjectedNode): ProjectedNode {
  const known = paintedCards.get(node);
  if (known) return known;
  const copy = { ...node, hidden: true };
  paintedCards.set(node, copy);
  allPainted.add(copy);
  return copy;
}

/** The others are painted too. */
export function withPaintedEdges(edges: DrawnEdge[]): DrawnEdge[] {
  return edges.filter(({ selected, className }) => selected || className?.includes('vevavi-edge--flowing'));
}
