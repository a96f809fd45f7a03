import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import type { VevaviEdge, VevaviNode, VevaviNodeMove } from '../../../../shared/contracts/vevavi.js';
import { isWithinVevavi, wholeCoordinate } from '../domain/vevavi-position.js';
import { cardsInLines } from './cards-in-lines.js';
import { partsInLines } from './parts-in-lines.js';
import { boundsOf } from './rectangles.js';
import { type LayoutAxes, layoutAxes, snapToGrid, type VevaviCard, vevaviCard } from './vevavi-layout-coordinates.js';
import { componentDepths, graphComponents } from './vevavi-layout-layers.js';
import { selectVevaviLayoutNodes, type VevaviLayoutScope } from './vevavi-layout-selection.js';
import type { VevaviNodeSizes } from './vevavi-node-size.js';

export interface VevaviLayoutOptions extends VevaviLayoutScope {
  direction?: 'horizontal' | 'vertical';
  columnGap?: number;
  rowGap?: number;
  componentGap?: number;
}

export interface VevaviLayoutInput {
  /** The nodes in document order. */
  nodes: readonly VevaviNode[];
  edges: readonly VevaviEdge[];
  options?: VevaviLayoutOptions;
  measuredSizes?: VevaviNodeSizes;
}

export interface VevaviLayoutResult {
  positions: VevaviNodeMove[];
  selectedNodeIds: string[];
  componentCount: number;
  bounds: Rectangle;
}

type Gaps = Required<Pick<VevaviLayoutOptions, 'columnGap' | 'rowGap' | 'componentGap'>>;

const DEFAULT_COLUMN_GAP = 180;
const DEFAULT_ROW_GAP = 72;
const DEFAULT_COMPONENT_GAP = 180;
const COMPACT_COLUMN_GAP = 96;
const COMPACT_ROW_GAP = 32;
const COMPACT_COMPONENT_GAP = 128;

/** Layers by dependency: what something was made from comes before it. Parts without a connection stand apart. */
export function computeVevaviLayout(input: VevaviLayoutInput): VevaviLayoutResult {
  return layOut(input, {
    columnGap: DEFAULT_COLUMN_GAP,
    rowGap: DEFAULT_ROW_GAP,
    componentGap: DEFAULT_COMPONENT_GAP,
  });
}

/** The layout by dependency, closer together and with its corner on the grid. */
export function computeCompactVevaviLayout(input: VevaviLayoutInput): VevaviLayoutResult {
  const gaps = {
    columnGap: COMPACT_COLUMN_GAP,
    rowGap: COMPACT_ROW_GAP,
    componentGap: COMPACT_COMPONENT_GAP,
  };
  return layOut(input, gaps, onGrid);
}

/** Moved by whole pixels, so that every card is rounded as it would be without. */
function onGrid({ x, y }: Point): Point {
  const [left, top] = [wholeCoordinate(x), wholeCoordinate(y)];
  return { x: x + (snapToGrid(left) - left), y: y + (snapToGrid(top) - top) };
}

const middle: Point = { x: 0, y: 0 };

function layOut(
  { nodes, edges, options = {}, measuredSizes }: VevaviLayoutInput,
  defaults: Gaps,
  startAt = (corner: Point) => corner,
): VevaviLayoutResult {
  const selected = selectVevaviLayoutNodes(nodes, edges, options).map((node) => vevaviCard(node, measuredSizes));
  const isVertical = options.direction === 'vertical';
  const gaps = {
    columnGap: finiteGap(options.columnGap, defaults.columnGap),
    rowGap: finiteGap(options.rowGap, defaults.rowGap),
    componentGap: finiteGap(options.componentGap, defaults.componentGap),
  };
  const components = layeredComponents(selected, edges, layoutAxes[isVertical ? 'vertical' : 'horizontal']);
  const arrangeFrom = (start: Point) => arranged(components, start, isVertical, gaps);
  let placed = arrangeFrom(startAt(boundsOf(selected)));
  // Too close to the last corner of the canvas for all of them.
  if (!placed.every(isWithinVevavi)) placed = arrangeFrom(middle);
  const selectedNodeIds = selected.map((card) => card.nodeId);
  return vevaviLayoutResult(placed, selectedNodeIds, components.length);
}

/** Layers follow one another along one axis; the cards of a layer, and the components, along the other. */
function arranged(
  components: readonly (readonly (readonly VevaviCard[])[])[],
  start: Point,
  isVertical: boolean,
  { columnGap, rowGap, componentGap }: Gaps,
): VevaviCard[] {
  const axes = layoutAxes[isVertical ? 'vertical' : 'horizontal'];
  const crossAxes = layoutAxes[isVertical ? 'horizontal' : 'vertical'];
  const cardsOfLayer = (layer: readonly VevaviCard[]) => {
    const cards = layer.map((card) => [card]);
    return cardsInLines(cards, start, crossAxes, { inLine: rowGap, betweenLines: columnGap });
  };
  const cardsOfComponent = (layers: readonly (readonly VevaviCard[])[]) =>
    cardsInLines(layers.map(cardsOfLayer), start, axes, { inLine: columnGap, betweenLines: columnGap });
  const gaps = { inLine: componentGap, betweenLines: componentGap };
  const parts = components.map((layers) => ({ cards: cardsOfComponent(layers), earlier: boundsOf(layers.flat()) }));
  const lines = partsInLines(parts, axes, componentGap).map((line) => cardsInLines(line, start, axes, gaps));
  return cardsInLines(lines, start, crossAxes, gaps);
}

function finiteGap(given: unknown, fallback: number): number {
  return typeof given === 'number' && Number.isFinite(given) ? Math.max(24, Math.min(600, given)) : fallback;
}

/** The layers of each part of the graph. Parts and the cards of a layer keep the order in which they stand now. */
function layeredComponents(
  cards: readonly VevaviCard[],
  edges: readonly VevaviEdge[],
  { along, across }: LayoutAxes,
): VevaviCard[][][] {
  const byPlace = (one: VevaviCard, other: VevaviCard) => one[across] - other[across] || compareStableId(one, other);
  // Pictures made together stand in one row, and come below one another in its order.
  const inLayer = (one: VevaviCard, other: VevaviCard) =>
    one[across] - other[across] || one[along] - other[along] || compareStableId(one, other);
  const cardsById = new Map(cards.map((card) => [card.nodeId, card]));
  const nodeIds = [...cardsById.keys()];
  const depths = componentDepths(nodeIds, edges);
  return graphComponents(nodeIds, edges)
    .map((ids) => ids.map((id) => cardsById.get(id)!).sort(compareStableId))
    .sort(([first], [otherFirst]) => byPlace(first!, otherFirst!))
    .map((component) => {
      const layers: VevaviCard[][] = [];
      for (const card of component.sort(inLayer)) {
        const depth = depths.get(card.nodeId)!;
        const layer = layers[depth];
        if (layer) layer.push(card);
        else layers[depth] = [card];
      }
      return layers;
    });
}

/** Compares by code units, so that the order is the same on every machine. */
export function compareStableId(one: VevaviCard, other: VevaviCard): number {
  if (one.nodeId === other.nodeId) return 0;
  return one.nodeId < other.nodeId ? -1 : 1;
}

export function vevaviLayoutResult(
  placed: readonly VevaviCard[],
  selectedNodeIds: string[],
  componentCount: number,
): VevaviLayoutResult {
  const cards = placed.map((card) => ({ ...card, x: wholeCoordinate(card.x), y: wholeCoordinate(card.y) }));
  return {
    positions: cards.map(({ nodeId, x, y }) => ({ nodeId, x, y })),
    selectedNodeIds,
    componentCount,
    bounds: boundsOf(cards),
  };
}
