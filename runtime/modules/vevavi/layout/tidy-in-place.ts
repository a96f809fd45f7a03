import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { newCardGaps } from '../../../../shared/vevavi/new-card-gaps.js';
import { RectangleGrid } from './rectangle-grid.js';
import { boundsOf } from './rectangles.js';
import { placementGap } from './vevavi-fragment-placement.js';
import { type VevaviLayoutInput, type VevaviLayoutResult, vevaviLayoutResult } from './vevavi-layout.js';
import { type LayoutAxes, layoutAxes, type VevaviCard, vevaviCard } from './vevavi-layout-coordinates.js';
import { graphComponents } from './vevavi-layout-layers.js';

/** A card with the notes below and above it, which keep their places towards it. */
interface Block extends Rectangle {
  cards: readonly VevaviCard[];
}

const { horizontal, vertical } = layoutAxes;

/**
 * Straightens the rows and columns that cards roughly form already, and evens the gaps between them. Their upper left corner
 * stays where it is. What is tidy does not move.
 */
export function tidyInPlace(
  { nodes, edges, measuredSizes }: VevaviLayoutInput,
  others: readonly VevaviNode[],
): VevaviLayoutResult {
  const blocks = withNotes(nodes, (node) => vevaviCard(node, measuredSizes));
  const standing = new RectangleGrid(others.map((node) => vevaviCard(node, measuredSizes)));
  const coversMore = (block: Block) =>
    movedCards(block).some((card, at) => {
      const covered = standing.numbersAt(block.cards[at]!);
      return standing.numbersAt(card).some((number) => !covered.includes(number));
    });
  const even = tidied(blocks, true);
  // Cards that are not selected may stand in the gaps.
  const placed = even.some(coversMore) ? tidied(blocks, false) : even;
  // What would come to lie on another card stays where it is, and so is in the way of the others.
  let count = others.length;
  for (let at = placed.findIndex(coversMore); at >= 0; at = placed.findIndex(coversMore)) {
    const { cards } = placed[at]!;
    placed[at] = { ...boundsOf(cards), cards };
    for (const card of cards) standing.set(count++, card);
  }
  const isMoved = ({ cards, x, y }: Block) => {
    const earlier = boundsOf(cards);
    return !areEven([x, earlier.x]) || !areEven([y, earlier.y]);
  };
  const nodeIds = nodes.map(({ id }) => id);
  return vevaviLayoutResult(
    (placed.some(isMoved) ? placed : blocks).flatMap(movedCards),
    nodeIds,
    graphComponents(nodeIds, edges).length,
  );
}

/** The cards of a block at its new place. They themselves are still where they were. */
function movedCards({ cards, x, y }: Block): VevaviCard[] {
  const earlier = boundsOf(cards);
  return cards.map((card) => ({ ...card, x: card.x + x - earlier.x, y: card.y + y - earlier.y }));
}

function tidied(blocks: readonly Block[], isEven: boolean): Block[] {
  const single = singleLine(blocks);
  const rows = single === horizontal ? [blocks] : linesOf(blocks, vertical);
  if (areTidyRows(rows)) return [...blocks];
  const level = inLines(rows, vertical, isEven);
  const columns = single === vertical ? [level] : linesOf(level, horizontal);
  return inLines(columns, horizontal, isEven);
}

/** Each note goes with the card that it stands below or above, if it is near one. Beside cards it is one of their row. */
function withNotes(nodes: readonly VevaviNode[], cardOf: (node: VevaviNode) => VevaviCard): Block[] {
  const isNote = ({ kind }: VevaviNode) => kind === 'instruction';
  const parts = nodes.filter((node) => !isNote(node)).map((node) => [cardOf(node)]);
  const shown = parts.map(([card]) => card!);
  for (const note of nodes.filter(isNote).map(cardOf)) {
    const distances = shown.map((card) => distanceOf(note, card));
    const nearest = Math.min(...distances);
    if (nearest <= newCardGaps.beside) parts[distances.indexOf(nearest)]!.push(note);
    else parts.push([note]);
  }
  return parts.map((cards) => ({ ...boundsOf(cards), cards }));
}

/** How far a note is from the place right below a card or, less likely, above it. */
function distanceOf(note: Rectangle, card: Rectangle): number {
  const across = Math.min(Math.abs(note.x - card.x), Math.abs(note.x + (note.width - card.width) / 2 - card.x));
  const [below, above] = [note.y - card.y - card.height, card.y - note.y - note.height];
  return across + Math.min(Math.abs(below), 2 * Math.abs(above));
}

/** Where cards stand one after the other, if only roughly: the axis of their only line. */
function singleLine(blocks: readonly Block[]): LayoutAxes | undefined {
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
function linesOf(blocks: readonly Block[], axes: LayoutAxes): Block[][] {
  const { along, length } = axes;
  const crossAxes = axes === horizontal ? vertical : horizontal;
  const lines: Block[][] = [];
  for (const block of blocks.toSorted((one, other) => one[along] - other[along])) {
    const isLevel = (other: Block) =>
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
function areTidyRows(rows: readonly (readonly Block[])[]): boolean {
  const bounds = rows.map(boundsOf);
  const gaps = rows.flatMap((row) => gapsBetween(row, horizontal));
  return (
    rows.every((row) => areEven(row.map(({ y }) => y))) &&
    gaps.every((gap) => gap >= 0) &&
    areEven(gaps) &&
    areEven(gapsBetween(bounds, vertical)) &&
    (areEven(bounds.map(({ x }) => x)) || areEven(bounds.map(({ x, width }) => x + width / 2)))
  );
}

function gapsBetween(rectangles: readonly Rectangle[], { along, length }: LayoutAxes): number[] {
  const inTurn = rectangles.toSorted((one, other) => one[along] - other[along]);
  return inTurn.slice(1).map((next, at) => next[along] - inTurn[at]![along] - inTurn[at]![length]);
}

/** Pixels have been rounded. */
const areEven = (values: readonly number[]) => Math.max(...values) - Math.min(...values) <= 2 || values.length === 0;

/** Puts each line behind what stands before it. Gaps become even, and together no wider than they were. */
function inLines(lines: readonly (readonly Block[])[], axes: LayoutAxes, isEven: boolean): Block[] {
  const { along } = axes;
  const straight = lines.map((line) => {
    const start = Math.min(...line.map((block) => block[along]));
    return line.map((block) => ({ ...block, [along]: start }));
  });
  const endsBefore = (line: readonly Block[], earlier: readonly Block[]) =>
    Math.max(...line.map((block) => endBefore(block, earlier, axes)));
  const earlier: Block[] = [];
  const gaps = straight.map((line) => {
    const gap = line[0]![along] - endsBefore(line, earlier);
    earlier.push(...line);
    return gap;
  });
  const even = evenGap(gaps.filter(Number.isFinite));
  const placed: Block[] = [];
  for (const [at, line] of straight.entries()) {
    const end = endsBefore(line, placed);
    const isKept = end === -Infinity || (!isEven && gaps[at]! >= 0);
    const start = isKept ? Math.max(line[0]![along], end) : end + even;
    placed.push(...line.map((block) => ({ ...block, [along]: start })));
  }
  return placed;
}

/** Where the last of those ends that stand in the way of the block. */
function endBefore(block: Block, earlier: readonly Block[], { along, across, length, breadth }: LayoutAxes): number {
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
