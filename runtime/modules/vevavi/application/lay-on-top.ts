import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { isContentNode } from '../../../../shared/contracts/is-content-node.js';
import { liesOn } from '../../../../shared/vevavi/lies-on.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { isHidden } from '../layout/places-at-hand.js';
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
  /** Set when they only have another size: they stay above and below the same cards. */
  areResized?: boolean;
}

/**
 * Cards lie above one another by their layers, and within one as the canvas lists them. This puts cards that the user has just
 * placed above all that they cover now, together with what lay on them. Only where an open group is laid over smaller cards, a group is
 * opened there, or a card is resized, a smaller one that would be hidden comes right above what would hide it, and stays below all others. Joins
 * the change that places the cards, whose delta has to tell of the answered nodes.
 */
export function layOnTop(
  documents: Pick<VevaviDocumentRepository, 'listActiveDocumentNodes' | 'updateNodeDataBatch'>,
  vevaviId: string,
  { nodeIds, before = [], areResized = false }: PlacedNodes,
): string[] {
  const nodes = documents.listActiveDocumentNodes(vevaviId);
  const isPlaced = new Set(nodeIds);
  const wasOpen = (id: string) => areResized || before.some((node) => node.id === id && isOpenGroup(node));
  const opened = nodes.filter((node) => isOpenGroup(node) && isPlaced.has(node.id) && !wasOpen(node.id));
  const openedIds = new Set(opened.map(({ id }) => id));
  const drawn = asDrawn(nodes, areResized ? openedIds : isPlaced);
  const cards = fromBelow(drawn, openedIds);
  const placed = cards.flatMap(({ id }, number) => (isPlaced.has(id) ? number : []));

  const stack = new Stack(cards, drawn, openedIds);
  if (areResized) stack.showHidden(placed);
  else stack.lift(placed, new Map(before.map((node) => [node.id, node])));
  const layers = stack.layers();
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
const boundsOf = (node: VevaviDocumentNode) => (isGroup(node) ? groupBounds(node) : nodeBounds(node));

/**
 * Cards as pages list them, groups first. Open ones are ground and not among them, unless they lie on cards over which they
 * were opened or laid, nor is what collapsed ones hide.
 */
function asDrawn(nodes: readonly VevaviDocumentNode[], placedIds: ReadonlySet<string>): VevaviDocumentNode[] {
  const groups = nodes.filter(isGroup);
  const hiding = new Set(groups.flatMap((group) => (isOpenGroup(group) ? [] : group.id)));
  return [
    ...groups.filter((group) => !isOpenGroup(group) || layerOf(group) > 0 || placedIds.has(group.id)),
    ...nodes.filter((node) => isContentNode(node) && !hiding.has(node.groupId ?? '')),
  ];
}

/** What was just opened is still where it lay collapsed, with all that is in it. */
function fromBelow(drawn: readonly VevaviDocumentNode[], openedIds: ReadonlySet<string>): VevaviDocumentNode[] {
  const layer = (node: VevaviDocumentNode) => (openedIds.has(node.id) ? (node.data.layer ?? 0) : layerOf(node));
  const sorted = drawn.toSorted((one, other) => layer(one) - layer(other));
  return sorted.flatMap((node) => {
    if (openedIds.has(node.groupId ?? '')) return [];
    return openedIds.has(node.id) ? [node, ...sorted.filter(({ groupId }) => groupId === node.id)] : node;
  });
}

/** Cards that lie on one another, by number. Of two, the higher one is on top. */
class Stack {
  readonly #cards: readonly VevaviDocumentNode[];
  readonly #places: ReadonlyMap<string, number>;
  readonly #bounds: readonly Rectangle[];
  readonly #grid: RectangleGrid;
  readonly #openedIds: ReadonlySet<string>;
  /** What already lay under a group that is moved. */
  readonly #staysHidden = new Set<number>();
  readonly #heights: number[];
  /** How much height is free above each. */
  readonly #room: number[];
  /** What may need another layer. */
  readonly #moved = new Set<number>();

  /** Takes the cards from below, and also as pages list them: of those in one layer, the last is on top. */
  constructor(
    cards: readonly VevaviDocumentNode[],
    drawn: readonly VevaviDocumentNode[],
    openedIds: ReadonlySet<string>,
  ) {
    this.#cards = cards;
    this.#openedIds = openedIds;
    this.#places = new Map(drawn.map(({ id }, place) => [id, place]));
    this.#bounds = cards.map(boundsOf);
    this.#grid = new RectangleGrid(this.#bounds);
    this.#heights = cards.map((_, number) => number);
    this.#room = cards.map(() => 1);
  }

  /** Puts cards on top of all others, in their order, and with each what lay on it as a title on a picture. */
  lift(placed: readonly number[], before: ReadonlyMap<string, VevaviDocumentNode>): void {
    const grounds = new Map(placed.map((number) => [number, before.get(this.#cards[number]!.id)]));
    for (const [number, ground] of grounds) if (ground && isOpenGroup(ground)) this.#moveGroup(number, ground);
    // A map also goes through what is added on the way.
    for (const [number, ground] of grounds) {
      if (!ground) continue;
      const { id } = this.#cards[number]!;
      const isOpen = isOpenGroup(this.#cards[number]!);
      const place = boundsOf(ground);
      for (const other of this.#above(number)) {
        const card = this.#cards[other]!;
        // A group that lies on another one stays there with all that is in it.
        const isAnyOnIt = isOpen && (!isOpenGroup(ground) || isOpenGroup(card) || card.groupId === id);
        const layOnIt = isAnyOnIt ? overlapOf(this.#bounds[other]!, place) > 0 : liesOn(this.#asLaid(other), place);
        if (layOnIt && !grounds.has(other)) grounds.set(other, this.#cards[other]);
      }
    }
    const lifted = [...grounds.keys()].sort((one, other) => one - other);
    for (const [index, number] of lifted.entries()) this.#put(number, this.#cards.length + index, 1);
    // Members come back with their group, and nobody has laid them over anything.
    const hidesNothing = (card: VevaviDocumentNode) => isOpenGroup(card) || this.#openedIds.has(card.groupId ?? '');
    this.#showBelow(lifted.filter((number) => hidesNothing(this.#cards[number]!)));
  }

  /** An open group that is moved hides only what it hid before. */
  #moveGroup(number: number, before: VevaviDocumentNode): void {
    for (const other of this.#below(number)) {
      if (overlapOf(this.#bounds[other]!, boundsOf(before)) > 0) this.#staysHidden.add(other);
    }
  }

  /** Cards that were resized neither hide smaller ones nor are hidden by a larger one. */
  showHidden(resized: readonly number[]): void {
    for (const number of resized) {
      const hiding = this.#above(number).filter((other) => this.#hides(other, number));
      const highest = hiding.sort((one, other) => this.#heights[other]! - this.#heights[one]!)[0];
      if (highest !== undefined) this.#putUpon(highest, [number]);
    }
    this.#showBelow(resized);
  }

  #asLaid(number: number): Rectangle & { isText: boolean } {
    return { ...this.#bounds[number]!, isText: this.#cards[number]!.kind === 'instruction' };
  }

  #above(number: number): number[] {
    return this.#grid
      .numbersAt(this.#bounds[number]!)
      .filter((other) => this.#heights[other]! > this.#heights[number]!);
  }

  #below(number: number): number[] {
    return this.#grid
      .numbersAt(this.#bounds[number]!)
      .filter((other) => this.#heights[other]! < this.#heights[number]!);
  }

  #showBelow(placed: readonly number[]): void {
    const grounds = new Set(placed);
    // A set also goes through what is added on the way, and each card hides only smaller ones.
    for (const ground of grounds) {
      const hidden = this.#below(ground).filter((other) => this.#hides(ground, other));
      if (hidden.length === 0) continue;
      for (const number of this.#putUpon(ground, hidden)) {
        grounds.delete(number);
        grounds.add(number);
      }
    }
  }

  /** Whether too little of a smaller card is left in sight to read it or to take hold of it. */
  #hides(ground: number, other: number): boolean {
    if (isOpenGroup(this.#cards[other]!) || this.#staysHidden.has(other)) return false;
    const common = overlapOf(this.#bounds[ground]!, this.#bounds[other]!);
    if (isHidden(common, this.#bounds[ground]!)) return false;
    // The ground that comes back with a group cuts no picture in two.
    return isHidden(common, this.#bounds[other]!) || (common > 0 && this.#openedIds.has(this.#cards[ground]!.id));
  }

  /** Right above the ground, with what lies on them, and below all that lies on the ground. */
  #putUpon(ground: number, cards: readonly number[]): number[] {
    const together = new Set(cards);
    for (const number of together) {
      for (const other of this.#above(number)) {
        const isBetween = this.#heights[other]! < this.#heights[ground]!;
        if (isBetween && liesOn(this.#asLaid(other), this.#bounds[number]!)) together.add(other);
      }
    }
    const room = this.#room[ground]! / (together.size + 1);
    const sorted = [...together].sort((one, other) => this.#heights[one]! - this.#heights[other]!);
    for (const [index, number] of sorted.entries())
      this.#put(number, this.#heights[ground]! + room * (index + 1), room);
    this.#room[ground] = room;
    return sorted;
  }

  #put(number: number, height: number, room: number): void {
    this.#heights[number] = height;
    this.#room[number] = room;
    this.#moved.add(number);
  }

  /** The layers of all cards, each the least that it needs. */
  layers(): number[] {
    const layers = this.#cards.map(layerOf);
    const fromBelow = [...layers.keys()].sort((one, other) => this.#heights[one]! - this.#heights[other]!);
    for (const number of fromBelow) {
      if (!this.#moved.has(number)) continue;
      const card = this.#cards[number]!;
      // An open group is ground again where it lies on nothing.
      const earlier = isOpenGroup(card) ? 0 : layers[number]!;
      const layer = this.#below(number).reduce((least, other) => {
        const below = this.#cards[other]!;
        if (below.groupId === card.id) return least;
        const comesLater = this.#places.get(below.id)! > this.#places.get(card.id)!;
        const isOwnGround = below.id === card.groupId && layers[other]! > 0;
        return Math.max(least, layers[other]! + (comesLater || isOwnGround ? 1 : 0));
      }, earlier);
      if (layer > layers[number]!) for (const other of this.#above(number)) this.#moved.add(other);
      layers[number] = layer;
    }
    return layers.some((layer) => layer > mostLayers) ? withoutGaps(layers) : layers;
  }
}

function withoutGaps(layers: readonly number[]): number[] {
  const used = [...new Set(layers)].sort((one, other) => one - other);
  const ranks = new Map(used.map((layer, rank) => [layer, rank]));
  return layers.map((layer) => ranks.get(layer)!);
}
