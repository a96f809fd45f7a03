import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { RectangleGrid } from './rectangle-grid.js';
import { boundsOf } from './rectangles.js';
import { placementGap } from './vevavi-fragment-placement.js';
import { type VevaviLayoutInput, type VevaviLayoutResult, vevaviLayoutResult } from './vevavi-layout.js';
import { type LayoutAxes, layoutAxes, type VevaviCard, vevaviCard } from './vevavi-layout-coordinates.js';
import { graphComponents } from './vevavi-layout-layers.js';

const { horizontal, vertical } = layoutAxes;
/** Names stand above cards, and are larger there when one looks from afar. */
const roomForNames = 32;
const leastGap = (axes: LayoutAxes) => (axes === vertical ? roomForNames : 0);

/**
 * Straightens the rows and columns that cards roughly form already, and evens the gaps between them. Their upper left corner
 * stays where it is. What is tidy does not move.
 */
export function tidyInPlace(
  { nodes, edges, measuredSizes }: VevaviLayoutInput,
  others: readonly VevaviNode[],
): VevaviLayoutResult {
  const cards = nodes.map((node) => vevaviCard(node, measuredSizes));
  const earlier = new Map(cards.map((card) => [card.nodeId, card]));
  const standing = new RectangleGrid(others.map((node) => vevaviCard(node, measuredSizes)));
  const coversMore = (card: VevaviCard) => {
    const covered = standing.numbersAt(earlier.get(card.nodeId)!);
    return standing.numbersAt(card).some((number) => !covered.includes(number));
  };
  const even = tidied(cards, true);
  // Cards that are not selected may stand in the gaps.
  const placed = even.some(coversMore) ? tidied(cards, false) : even;
  // What would come to lie on another card stays in its column or row, or where it is, and so is in the way of the others.
  let count = others.length;
  const settled = new Set<string>();
  const isInWay = (card: VevaviCard) => !settled.has(card.nodeId) && coversMore(card);
  for (let at = placed.findIndex(isInWay); at >= 0; at = placed.findIndex(isInWay)) {
    const card = placed[at]!;
    const before = earlier.get(card.nodeId)!;
    const nearer =
      [
        { ...card, x: before.x },
        { ...card, y: before.y },
      ].find((place) => !coversMore(place)) ?? before;
    placed[at] = nearer;
    standing.set(count++, nearer);
    settled.add(card.nodeId);
  }
  const isMoved = ({ nodeId, x, y }: VevaviCard) => {
    const before = earlier.get(nodeId)!;
    return !areEven([x, before.x]) || !areEven([y, before.y]);
  };
  const nodeIds = nodes.map(({ id }) => id);
  return vevaviLayoutResult(placed.some(isMoved) ? placed : cards, nodeIds, graphComponents(nodeIds, edges).length);
}

/** Whether cards stand in straight rows with even gaps. */
export function isTidy({ nodes, measuredSizes }: VevaviLayoutInput): boolean {
  const cards = nodes.map((node) => vevaviCard(node, measuredSizes));
  return areTidyRows(rowsOf(cards, singleLine(cards)));
}

function tidied(blocks: readonly VevaviCard[], isEven: boolean): VevaviCard[] {
  const single = singleLine(blocks);
  const rows = rowsOf(blocks, single);
  if (areTidyRows(rows)) return [...blocks];
  const level = inLines(rows, vertical, isEven);
  const columns = single === vertical ? [level] : linesOf(level, horizontal);
  return inLines(columns, horizontal, isEven);
}

const rowsOf = (blocks: readonly VevaviCard[], single: LayoutAxes | undefined) =>
  single === horizontal ? [blocks] : linesOf(blocks, vertical);

/** Where cards stand one after the other, if only roughly: the axis of their only line. */
function singleLine(blocks: readonly VevaviCard[]): LayoutAxes | undefined {
  const bounds = boundsOf(blocks);
  const axes = bounds.width >= bounds.height ? horizontal : vertical;
  const { along, breadth } = axes;
  const inTurn = blocks.toSorted((one, other) => one[along] - other[along]);
  if (!inTurn.every((block, at) => at === 0 || areApart(inTurn[at - 1]!, block, axes))) return undefined;
  const isFlat = bounds[breadth] < 2 * Math.max(...blocks.map((block) => block[breadth]));
  const isScattered = [horizontal, vertical].every((other) => linesOf(blocks, other).length === blocks.length);
  return isFlat || isScattered ? axes : undefined;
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
function inLines(lines: readonly (readonly VevaviCard[])[], axes: LayoutAxes, isEven: boolean): VevaviCard[] {
  const { along } = axes;
  const startOf = (line: readonly VevaviCard[]) => Math.min(...line.map((block) => block[along]));
  const straight: VevaviCard[] = [];
  const gaps = lines.map((line) => {
    const gap = Math.min(...line.map((block) => block[along] - endBefore(block, straight, axes)));
    straight.push(...line.map((block) => ({ ...block, [along]: startOf(line) })));
    return gap;
  });
  const even = Math.max(leastGap(axes), evenGap(gaps.filter(Number.isFinite)));
  const placed: VevaviCard[] = [];
  for (const line of lines) {
    const start = startOf(line);
    const end = Math.max(...line.map((block) => endBefore(block, placed, axes)));
    const isKept = end === -Infinity || (!isEven && start >= end + leastGap(axes));
    placed.push(...line.map((block) => ({ ...block, [along]: isKept ? start : end + even })));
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
