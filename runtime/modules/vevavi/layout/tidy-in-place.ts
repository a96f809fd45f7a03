import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { newCardGaps } from '../../../../shared/vevavi/new-card-gaps.js';
import { isWithinVevavi } from '../domain/vevavi-position.js';
import { isInWay } from './make-way.js';
import { RectangleGrid } from './rectangle-grid.js';
import { boundsOf } from './rectangles.js';
import { placementGap } from './vevavi-fragment-placement.js';
import {
  computeCompactVevaviLayout,
  type VevaviLayoutInput,
  type VevaviLayoutResult,
  vevaviLayoutResult,
} from './vevavi-layout.js';
import { type LayoutAxes, layoutAxes, type VevaviCard, vevaviCard } from './vevavi-layout-coordinates.js';
import { graphComponents } from './vevavi-layout-layers.js';

const { horizontal, vertical } = layoutAxes;
/** Names stand above cards, and are larger there when one looks from afar. */
const roomForNames = 32;
const leastGap = (axes: LayoutAxes) => (axes === vertical ? roomForNames : 0);
const closeGap = (axes: LayoutAxes) => (axes === vertical ? newCardGaps.below : newCardGaps.beside);
const mostTurns = 8;

/** Where all cards are put in order, wide gaps are closed. */
type Gaps = 'even' | 'close' | 'kept';

/**
 * Straightens the rows and columns that cards roughly form already, and evens the gaps between them. Their upper left corner
 * stays where it is. What is tidy does not move. Where the cards are all there is and show no order, relations give it.
 */
export function tidyInPlace(input: VevaviLayoutInput, others: readonly Rectangle[]): VevaviLayoutResult {
  const { nodes, edges, measuredSizes } = input;
  const cards = nodes.map((node) => vevaviCard(node, measuredSizes));
  if (others.length === 0 && edges.length > 0 && areScattered(cards)) return inOrderOfRelations(input);

  const apart = pilesApart(cards, input);
  const even = tidied(apart, others.length === 0 ? 'close' : 'even');
  // Cards that are not selected may stand in the gaps.
  const placed = others.some(isInWay(cards, even)) ? tidied(apart, 'kept') : even;
  const isWithin = placed.every(isWithinVevavi);
  // Too close to the last corner of the canvas for all of them.
  if (!isWithin && others.length === 0) return inOrderOfRelations(input);
  const earlier = new Map(cards.map((card) => [card.nodeId, card]));
  const isMoved = ({ nodeId, x, y }: VevaviCard) => {
    const before = earlier.get(nodeId)!;
    return !areEven([x, before.x]) || !areEven([y, before.y]);
  };
  const nodeIds = nodes.map(({ id }) => id);
  const componentCount = graphComponents(nodeIds, edges).length;
  return vevaviLayoutResult(isWithin && placed.some(isMoved) ? placed : cards, nodeIds, componentCount);
}

function inOrderOfRelations({ options, ...canvas }: VevaviLayoutInput, nodeIds?: readonly string[]) {
  const { beside, below } = newCardGaps;
  const gaps = { columnGap: beside, rowGap: below, componentGap: beside, ...options };
  const scope = nodeIds ? ({ scope: 'nodes', nodeIds } as const) : ({ scope: 'all' } as const);
  return computeCompactVevaviLayout({ ...canvas, options: { ...gaps, ...scope } });
}

/** Puts cards beside one another that lie on one another, and what stands around them farther away. */
function pilesApart(cards: readonly VevaviCard[], input: VevaviLayoutInput): readonly VevaviCard[] {
  const piles = pilesOf(cards);
  if (piles.length === cards.length) return cards;
  const blocks = piles.map(([first, ...covered]) => {
    if (covered.length === 0) return { ...first, cards: [first] };
    const { positions, bounds } = inOrderOfRelations(
      input,
      [first, ...covered].map(({ nodeId }) => nodeId),
    );
    const places = new Map(positions.map((position) => [position.nodeId, position]));
    const spread = [first, ...covered].map((card) => ({ ...card, ...places.get(card.nodeId) }));
    return { nodeId: first.nodeId, ...bounds, cards: spread };
  });
  const places = new Map(tidied(blocks, 'even').map((block) => [block.nodeId, block]));
  return blocks.flatMap((block) => {
    const { x, y } = places.get(block.nodeId)!;
    return block.cards.map((card) => ({ ...card, x: card.x + x - block.x, y: card.y + y - block.y }));
  });
}

function pilesOf(cards: readonly VevaviCard[]): [VevaviCard, ...VevaviCard[]][] {
  const grid = new RectangleGrid(cards);
  const left = new Set(cards);
  const piles: [VevaviCard, ...VevaviCard[]][] = [];
  for (const card of cards) {
    if (!left.delete(card)) continue;
    const pile: [VevaviCard, ...VevaviCard[]] = [card];
    // The list grows while it is walked.
    for (const member of pile) {
      for (const number of grid.numbersAt(member)) {
        const other = cards[number]!;
        const isOnIt = !areApart(member, other, horizontal) && !areApart(member, other, vertical);
        if (isOnIt && left.delete(other)) pile.push(other);
      }
    }
    piles.push(pile);
  }
  return piles;
}

function tidied(blocks: readonly VevaviCard[], gaps: Gaps): VevaviCard[] {
  let placed = [...blocks];
  // What has been put in line may show further lines.
  for (let turn = 0; turn < mostTurns; turn += 1) {
    const single = singleLine(placed);
    const rows = rowsOf(placed, single);
    if (areTidyRows(rows)) break;
    const level = inLines(rows, vertical, gaps);
    const columns = single === vertical ? [level] : linesOf(level, horizontal);
    const next = inLines(columns, horizontal, gaps);
    const places = new Map(placed.map((card) => [card.nodeId, card]));
    const isSame = next.every(({ nodeId, x, y }) => x === places.get(nodeId)!.x && y === places.get(nodeId)!.y);
    placed = next;
    if (isSame) break;
  }
  return placed;
}

const rowsOf = (blocks: readonly VevaviCard[], single: LayoutAxes | undefined) =>
  single === horizontal ? [blocks] : linesOf(blocks, vertical);

/** Where cards stand one after the other, if only roughly: the axis of their only line. */
function singleLine(blocks: readonly VevaviCard[]): LayoutAxes | undefined {
  const bounds = boundsOf(blocks);
  const axes = bounds.width >= bounds.height ? horizontal : vertical;
  const { along, breadth } = axes;
  const inTurn = blocks.toSorted((one, other) => one[along] - other[along]);
  const crossAxes = axes === horizontal ? vertical : horizontal;
  // Those that overlap a little stand in one line only if they are not above one another.
  const isNext = (one: VevaviCard, other: VevaviCard) =>
    other[along] >= one[along] + one[axes.length] || (areApart(one, other, axes) && !areApart(one, other, crossAxes));
  if (!inTurn.every((block, at) => at === 0 || isNext(inTurn[at - 1]!, block))) return undefined;
  const isFlat = bounds[breadth] < 2 * Math.max(...blocks.map((block) => block[breadth]));
  return isFlat || areScattered(blocks) ? axes : undefined;
}

/** Whether no two stand in one row or column. */
function areScattered(blocks: readonly VevaviCard[]): boolean {
  return [horizontal, vertical].every((axes) => linesOf(blocks, axes).length === blocks.length);
}

/** Blocks that begin at nearly the same place on this axis, in the order of these places. */
function linesOf(blocks: readonly VevaviCard[], axes: LayoutAxes): VevaviCard[][] {
  const { along, length } = axes;
  const crossAxes = axes === horizontal ? vertical : horizontal;
  const lines: VevaviCard[][] = [];
  for (const block of blocks.toSorted((one, other) => one[along] - other[along])) {
    const isLevel = (other: VevaviCard) =>
      block[along] - other[along] <= Math.min(block[length], other[length]) / 2 && areApart(block, other, crossAxes);
    const line = lines.find((others) => others.every(isLevel));
    if (line) line.push(block);
    else lines.push([block]);
  }
  return lines;
}

/** Blocks that overlap by less than half were meant to stand one after the other. */
function areApart(one: Rectangle, other: Rectangle, { along, length }: LayoutAxes): boolean {
  const overlap = Math.min(one[along] + one[length], other[along] + other[length]) - Math.max(one[along], other[along]);
  return overlap <= Math.min(one[length], other[length]) / 2;
}

/** Rows with even gaps, all at the left or all in the middle, as files arrive. */
function areTidyRows(rows: readonly (readonly VevaviCard[])[]): boolean {
  const bounds = rows.map(boundsOf);
  const gaps = rows.flatMap((row) => gapsBetween(row, horizontal));
  const rowGaps = gapsBetween(bounds, vertical);
  return (
    rows.every((row) => areEven(row.map(({ y }) => y))) &&
    gaps.every((gap) => gap >= leastGap(horizontal)) &&
    rowGaps.every((gap) => gap >= leastGap(vertical)) &&
    areEven(gaps) &&
    areEven(rowGaps) &&
    (areEven(bounds.map(({ x }) => x)) || areEven(bounds.map(({ x, width }) => x + width / 2)))
  );
}

function gapsBetween(rectangles: readonly Rectangle[], { along, length }: LayoutAxes): number[] {
  const inTurn = rectangles.toSorted((one, other) => one[along] - other[along]);
  return inTurn.slice(1).map((next, at) => next[along] - inTurn[at]![along] - inTurn[at]![length]);
}

/** Pixels have been rounded. */
const areEven = (values: readonly number[]) => Math.max(...values) - Math.min(...values) <= 2 || values.length === 0;

/** Puts each line behind what stands before it. Gaps become even, and mostly no wider than they were. */
function inLines(lines: readonly (readonly VevaviCard[])[], axes: LayoutAxes, kind: Gaps): VevaviCard[] {
  const { along, length } = axes;
  const startOf = (line: readonly VevaviCard[]) => Math.min(...line.map((block) => block[along]));
  const straight: VevaviCard[] = [];
  const gaps = lines.map((line) => {
    const gap = Math.min(...line.map((block) => block[along] - endBefore(block, straight, axes)));
    straight.push(...line.map((block) => ({ ...block, [along]: startOf(line) })));
    return gap;
  });
  const widest = kind === 'close' ? closeGap(axes) : Infinity;
  const even = Math.max(leastGap(axes), Math.min(widest, evenGap(gaps.filter(Number.isFinite))));
  const endOf = (cards: readonly VevaviCard[]) => Math.max(...cards.map((card) => card[along] + card[length]));
  const before: VevaviCard[] = [];
  const placed: VevaviCard[] = [];
  for (const line of lines) {
    const start = startOf(line);
    const isBehindAll = kind === 'close' && start >= endOf(before);
    const endInWay = Math.max(...line.map((block) => endBefore(block, placed, axes)));
    const end = endInWay === -Infinity && isBehindAll ? endOf(placed) : endInWay;
    const isFirst = end === -Infinity;
    const isKept = kind === 'kept' && start >= end + leastGap(axes);
    placed.push(...line.map((block) => ({ ...block, [along]: isFirst || isKept ? start : end + even })));
    before.push(...line);
  }
  return placed;
}

/** Where the last of those ends that stand in the way of the block. */
function endBefore(
  block: VevaviCard,
  earlier: readonly VevaviCard[],
  { along, across, length, breadth }: LayoutAxes,
): number {
  let end = -Infinity;
  for (const other of earlier) {
    const isInWay = other[across] < block[across] + block[breadth] && block[across] < other[across] + other[breadth];
    if (isInWay) end = Math.max(end, other[along] + other[length]);
  }
  return end;
}

function evenGap(gaps: readonly number[]): number {
  const middle = gaps.toSorted((one, other) => one - other)[Math.floor((gaps.length - 1) / 2)] ?? 0;
  const average = gaps.reduce((sum, gap) => sum + gap, 0) / gaps.length;
  const even = Math.round(Math.min(middle, average));
  return even >= 0 ? even : placementGap;
}
