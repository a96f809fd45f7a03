import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { isContentNode } from '../../../../shared/contracts/is-content-node.js';
import { liesOn } from '../../../../shared/vevavi/lies-on.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { isHidden } from '../layout/places-at-hand.js';
import { RectangleGrid } from '../layout/rectangle-grid.js';
import { overlapOf } from '../layout/rectangles.js';
import { groupBounds } from '../layout/vevavi-group-frames.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import { nodeBounds } from './node-bounds.js';

/** Pages have this many levels between the ground and the cards that are dragged. */
const mostLayers = 800;

export interface PlacedNodes {
  nodeIds: readonly string[];
  /** The nodes as they were before. New ones are not among them. */
  before?: readonly VevaviDocumentNode[];
}

/**
 * Cards lie above one another by their layers, and within one as the canvas lists them. This puts cards that the user has just
 * placed above what they cover now, but none above a smaller one that it would hide. Joins the change that places them, whose
 * delta has to tell of the answered nodes.
 */
export function layOnTop(
  documents: Pick<VevaviDocumentRepository, 'listActiveDocumentNodes' | 'updateNodeDataBatch'>,
  vevaviId: string,
  placed: PlacedNodes,
): string[] {
  const nodes = asDrawn(documents.listActiveDocumentNodes(vevaviId), placed);
  const cards = nodes.toSorted((one, other) => layerOf(one) - layerOf(other));
  const layers = layersWithOnTop(cards, { ...placed, nodes });
  const changes = cards.flatMap((node, number) => {
    const layer = layers[number]!;
    if (layer === layerOf(node)) return [];
    return { nodeId: node.id, data: { ...node.data, [isOpenGroup(node) ? 'openLayer' : 'layer']: layer } };
  });
  documents.updateNodeDataBatch(vevaviId, changes);
  return changes.map(({ nodeId }) => nodeId);
}

const isGroup = ({ kind }: VevaviDocumentNode) => kind === 'group';
const isOpenGroup = (node: VevaviDocumentNode) => isGroup(node) && !node.data.collapsed;
const layerOf = (node: VevaviDocumentNode) => (isOpenGroup(node) ? node.data.openLayer : node.data.layer) ?? 0;

/**
 * Cards as pages order them, after the groups. Open ones are ground and not among them, unless they lie on cards over which
 * they were opened, nor is what collapsed ones hide.
 */
function asDrawn(nodes: readonly VevaviDocumentNode[], { nodeIds, before = [] }: PlacedNodes): VevaviDocumentNode[] {
  const known = new Set(before.map(({ id }) => id));
  const opened = new Set(nodeIds.filter((id) => !known.has(id)));
  const groups = nodes.filter(isGroup);
  const hiding = new Set(groups.flatMap((group) => (isOpenGroup(group) ? [] : group.id)));
  return [
    ...groups.filter((group) => !isOpenGroup(group) || layerOf(group) > 0 || opened.has(group.id)),
    ...nodes.filter((node) => isContentNode(node) && !hiding.has(node.groupId ?? '')),
  ];
}

const boundsOf = (node: VevaviDocumentNode) => (isGroup(node) ? groupBounds(node) : nodeBounds(node));

/** Whether too little of a smaller card would be left in sight to read it or to take hold of it. */
const hides = (ground: Rectangle, card: Rectangle) => liesOn(card, ground) && isHidden(overlapOf(card, ground), card);

/** The placed cards from below, and above each of them whatever it would hide. */
function withHidden(placed: readonly number[], hiddenBy: (number: number) => number[]): Set<number> {
  const order = new Set(placed);
  const passed = new Set<number>();
  // A set also goes through what is added on the way, and each card hides only smaller ones.
  for (const number of order) {
    passed.add(number);
    for (const hidden of hiddenBy(number)) {
      if (order.has(hidden) && !passed.has(hidden)) continue;
      passed.delete(hidden);
      order.delete(hidden);
      order.add(hidden);
    }
  }
  return order;
}

/** The layers of all cards, each the least that it needs. */
function layersWithOnTop(
  cards: readonly VevaviDocumentNode[],
  { before = [], nodeIds, nodes }: PlacedNodes & { nodes: readonly VevaviDocumentNode[] },
): number[] {
  const layers = cards.map(layerOf);
  const bounds = cards.map(boundsOf);
  const grid = new RectangleGrid(bounds);
  const places = new Map(nodes.map(({ id }, place) => [id, place]));
  const placedIds = new Set(nodeIds);
  const earlier = new Map(before.map((node) => [node.id, node]));

  // These stay in their order, each with the place where it was. A card takes along what lay on it, as a title on a picture.
  const together = new Map<number, Readonly<Rectangle> | undefined>();
  for (const [number, { id }] of cards.entries()) {
    const node = earlier.get(id);
    if (placedIds.has(id)) together.set(number, node && boundsOf(node));
  }
  // A map also goes through what is added on the way.
  for (const [number, ground] of together) {
    if (!ground) continue;
    for (const other of grid.numbersAt(bounds[number]!)) {
      if (other > number && !together.has(other) && liesOn(bounds[other]!, ground)) together.set(other, bounds[other]);
    }
  }

  // An open group that lies on cards hides them on purpose, and so do its members.
  const openIds = new Set(cards.filter(isOpenGroup).map(({ id }) => id));
  const hiddenBy = (number: number) => {
    const { id, groupId = '' } = cards[number]!;
    if (openIds.has(id)) return [];
    return grid.numbersAt(bounds[number]!).filter((other) => {
      const below = cards[other]!;
      if (openIds.has(below.id) || (openIds.has(groupId) && below.groupId !== groupId)) return false;
      return hides(bounds[number]!, bounds[other]!);
    });
  };
  const order = withHidden(
    [...together.keys()].sort((one, other) => one - other),
    hiddenBy,
  );

  const raised = new Set<number>();
  for (const number of order) {
    raised.add(number);
    const card = cards[number]!;
    // An open group is ground again where it lies on nothing.
    if (isOpenGroup(card)) layers[number] = 0;
    for (const other of grid.numbersAt(bounds[number]!)) {
      const below = cards[other]!;
      if (other === number || (order.has(other) && !raised.has(other)) || below.groupId === card.id) continue;
      const comesLater = places.get(below.id)! > places.get(card.id)!;
      const isOwnGround = below.id === card.groupId && layers[other]! > 0;
      const leastAbove = layers[other]! + (comesLater || isOwnGround ? 1 : 0);
      layers[number] = Math.max(layers[number]!, leastAbove);
    }
  }
  return layers.some((layer) => layer > mostLayers) ? withoutGaps(layers) : layers;
}

function withoutGaps(layers: readonly number[]): number[] {
  const used = [...new Set(layers)].sort((one, other) => one - other);
  const ranks = new Map(used.map((layer, rank) => [layer, rank]));
  return layers.map((layer) => ranks.get(layer)!);
}
