import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { newCardGaps } from '../../../../shared/vevavi/new-card-gaps.js';
import { isWithinVevavi } from '../domain/vevavi-position.js';
import { boundsOf } from './rectangles.js';
import {
  computeCompactVevaviLayout,
  type VevaviLayoutInput,
  type VevaviLayoutResult,
  vevaviLayoutResult,
} from './vevavi-layout.js';
import { snapToGrid, type VevaviCard, vevaviCard } from './vevavi-layout-coordinates.js';
import { graphComponents } from './vevavi-layout-layers.js';
import { selectVevaviLayoutNodes } from './vevavi-layout-selection.js';

/** One card, or several that lie on one another. */
interface Block extends Rectangle {
  cards: VevaviCard[];
  /** The place at which people see it, without the edges: cards that overlap a little stand side by side. */
  seen: Record<'left' | 'right' | 'top' | 'bottom', number>;
}

// Cards that come later stand in the same rows and columns.
const { beside, below } = newCardGaps;

/**
 * Straightens rows and columns and closes the gaps between them, in the order in which people see them. Where they see none,
 * in piles and among cards of which no two share a row or a column, relations give it.
 */
export function alignAsSeen({ options: given, ...canvas }: VevaviLayoutInput): VevaviLayoutResult {
  const options = { columnGap: beside, rowGap: below, componentGap: beside, ...given };
  const input = { ...canvas, options };
  const { nodes, edges, measuredSizes } = input;
  const cards = selectVevaviLayoutNodes(nodes, edges, options).map((node) => vevaviCard(node, measuredSizes));
  const piles = pilesOf(cards);
  const isInOrder = piles.some((one) =>
    piles.some((other) => one !== other && (inRow(one, other) || inColumn(one, other))),
  );
  if (!isInOrder) return computeCompactVevaviLayout(input);

  const blocks = piles.map((pile) => (pile.cards.length > 1 ? withOrder(pile, input) : pile));
  const tops = topsOf(blocks, options.rowGap);
  const lefts = leftsOf(blocks, rowsOf(blocks, tops, options.rowGap), options.columnGap);
  const corner = boundsOf(cards);
  const placed = blocks.flatMap((block) => {
    const right = snapToGrid(corner.x) + lefts.get(block)! - block.x;
    const down = snapToGrid(corner.y) + tops.get(block)! - block.y;
    return block.cards.map((card) => ({ ...card, x: card.x + right, y: card.y + down }));
  });
  // Too close to the last corner of the canvas for all of them.
  if (!placed.every(isWithinVevavi)) return computeCompactVevaviLayout(input);
  const nodeIds = cards.map(({ nodeId }) => nodeId);
  return vevaviLayoutResult(placed, nodeIds, graphComponents(nodeIds, edges).length);
}

const widestEdge = 40;
const edgeOf = (length: number) => Math.min(length / 4, widestEdge);

function blockOf(cards: VevaviCard[]): Block {
  const bounds = boundsOf(cards);
  const { x, y, width, height } = bounds;
  const [across, down] = [edgeOf(width), edgeOf(height)];
  const seen = { left: x + across, right: x + width - across, top: y + down, bottom: y + height - down };
  return { ...bounds, cards, seen };
}

const inRow = ({ seen: one }: Block, { seen: other }: Block) => one.top < other.bottom && other.top < one.bottom;
const inColumn = ({ seen: one }: Block, { seen: other }: Block) => one.left < other.right && other.left < one.right;

function pilesOf(cards: readonly VevaviCard[]): Block[] {
  let blocks = cards.map((card) => blockOf([card]));
  // A pile that has grown may lie on what was clear of it.
  for (let count = Infinity; blocks.length < count; ) {
    count = blocks.length;
    blocks = piledUp(blocks);
  }
  return blocks;
}

function piledUp(blocks: readonly Block[]): Block[] {
  const piled: Block[] = [];
  /** Blocks that reach as far down as the next one. */
  let open: Block[] = [];
  for (const block of blocks.toSorted((one, other) => one.seen.top - other.seen.top)) {
    const under = open.filter((other) => inRow(block, other) && inColumn(block, other));
    const pile = under.length > 0 ? blockOf([...under, block].flatMap(({ cards }) => cards)) : block;
    const clear = open.filter((other) => !under.includes(other));
    piled.push(...clear.filter((other) => !inRow(block, other)));
    open = [...clear.filter((other) => inRow(block, other)), pile];
  }
  return [...piled, ...open];
}

function withOrder(pile: Block, { options, ...canvas }: VevaviLayoutInput): Block {
  const nodeIds = pile.cards.map(({ nodeId }) => nodeId);
  const inPile = { ...options, scope: 'nodes', nodeIds } as const;
  const { positions, bounds } = computeCompactVevaviLayout({ ...canvas, options: inPile });
  const places = new Map(positions.map((position) => [position.nodeId, position]));
  return { ...pile, ...bounds, cards: pile.cards.map((card) => ({ ...card, ...places.get(card.nodeId) })) };
}

/** Each begins below those above it in its column, and below everything where a gap goes across the whole canvas. */
function topsOf(blocks: readonly Block[], gap: number): Map<Block, number> {
  const tops = new Map<Block, number>();
  let band: Block[] = [];
  let bottom = 0;
  let next = 0;
  for (const row of linesOf(blocks, { start: 'top', end: 'bottom' })) {
    if (band.every(({ seen }) => seen.bottom <= row[0]!.seen.top)) {
      band = [];
      bottom = next;
    }
    const above = band.filter((other) =>
      row.some((block) => inColumn(block, other) && other.seen.bottom <= block.seen.top),
    );
    const top = Math.max(bottom, ...above.map((other) => tops.get(other)! + other.height + gap));
    for (const block of row) tops.set(block, top);
    next = Math.max(next, ...row.map(({ height }) => top + height + gap));
    band.push(...row);
  }
  return tops;
}

/** Each begins behind those before it in its row, and no column before one that stood to the left of it. */
function leftsOf(
  blocks: readonly Block[],
  rows: ReadonlyMap<Block, readonly Block[]>,
  gap: number,
): Map<Block, number> {
  const lefts = new Map<Block, number>();
  let free = 0;
  for (const column of linesOf(blocks, { start: 'left', end: 'right' })) {
    for (const block of column) {
      for (const other of rows.get(block)!) {
        const left = other.seen.right <= block.seen.left ? lefts.get(other) : undefined;
        if (left !== undefined) free = Math.max(free, left + other.width + gap);
      }
    }
    for (const block of column) lefts.set(block, free);
  }
  return lefts;
}

/** What stands beside each block: everything that no gap across the whole canvas keeps apart from it. */
function rowsOf(blocks: readonly Block[], tops: ReadonlyMap<Block, number>, gap: number): Map<Block, Block[]> {
  const rows = new Map<Block, Block[]>();
  let row: Block[] = [];
  let next = 0;
  for (const block of blocks.toSorted((one, other) => tops.get(one)! - tops.get(other)!)) {
    const top = tops.get(block)!;
    if (top >= next) row = [];
    row.push(block);
    rows.set(block, row);
    next = Math.max(next, top + block.height + gap);
  }
  return rows;
}

/** Blocks that begin at nearly the same place, in the order of these. */
function linesOf(blocks: readonly Block[], { start, end }: Record<'start' | 'end', keyof Block['seen']>): Block[][] {
  const lines: Block[][] = [];
  const lengthOf = ({ seen }: Block) => seen[end] - seen[start];
  for (const block of blocks.toSorted((one, other) => one.seen[start] - other.seen[start])) {
    const line = lines.at(-1);
    const isNear = (other: Block) =>
      block.seen[start] - other.seen[start] <= Math.min(lengthOf(block), lengthOf(other)) / 2;
    if (line?.every(isNear)) line.push(block);
    else lines.push([block]);
  }
  return lines;
}
