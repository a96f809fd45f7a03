import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { listsByKey } from '../../../../shared/values/lists-by-key.js';
import { newCardGaps } from '../../../../shared/vevavi/new-card-gaps.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import { hasTitleAbove } from '../domain/vevavi-node-text.js';
import { isWithinVevavi } from '../domain/vevavi-position.js';
import { inGrid } from './cards-in-grid.js';
import { closeParts } from './close-parts.js';
import { amongMembers, inEvenLines, inRows, inSingleLine, type LinedCard, mayBeInRows } from './even-lines.js';
import { type GroupContents, keptLevel } from './kept-level.js';
import { newcomersAmong, withNewcomersApart } from './newcomers-apart.js';
import { boundsOf, movedTo } from './rectangles.js';
import { inRoughLines, linedParts } from './rough-lines.js';
import { seenCards, seenFaults } from './seen-faults.js';
import { faultsOf, withoutLoss } from './tidiest-order.js';
import {
  computeCompactVevaviLayout,
  type VevaviLayoutInput,
  type VevaviLayoutResult,
  vevaviLayoutResult,
} from './vevavi-layout.js';
import { type VevaviCard, vevaviCard } from './vevavi-layout-coordinates.js';
import { graphComponents } from './vevavi-layout-layers.js';
import type { VevaviNodeSizes } from './vevavi-node-size.js';

/**
 * Straightens the rows and columns that cards roughly form already, and evens the gaps between them. Their upper left corner
 * stays where it is. What is tidy does not move. Where the cards are all there is and show no order, relations give it.
 * Selected cards that stand one after the other, if only roughly, get into one line. None begins before `room`, the corner of that of a group.
 * The cards of a whole group get into line as with nothing selected, unless some were laid on others.
 * `contents` has what people see in groups that are laid out as blocks.
 */
export function tidyInPlace(
  input: VevaviLayoutInput,
  {
    isAll = false,
    isWhole = false,
    room,
    groupIds,
    contents = new Map(),
    widths,
  }: Omit<CardsToLine, 'sizes'> & { isAll?: boolean; isWhole?: boolean; room?: Point; contents?: GroupContents } = {},
): VevaviLayoutResult {
  const { nodes, edges, measuredSizes } = input;
  const cards = nodes.map((node) => linedCard(node, { sizes: measuredSizes, groupIds, widths }));
  if (isAll && edges.length > 0 && areScattered(cards)) return inOrderOfRelations(input);

  const areCards = !cards.some(({ isGroup }) => isGroup);
  const placedAs = (laid: readonly LinedCard[], areSelected: boolean) => {
    const inLine = (some: readonly VevaviCard[]) => {
      if (!areSelected) return inEvenLines(some, room ? amongMembers : undefined);
      const line = inSingleLine(some);
      if (line) return line;
      return areCards && mayBeInRows(some) ? tidied(some, inRows) : inEvenLines(some);
    };
    const inPlace = (some: readonly VevaviCard[]) => tidied(pilesApart(some, input), inLine);
    const even = withNewcomersApart(laid, inPlace, {
      inOwnRows: areSelected && areCards ? (some) => tidied(some) : undefined,
      room,
    });
    return room
      ? tidied(
          even.map((card) => ({ ...card, ...notBefore(room, card) })),
          inLine,
        )
      : even;
  };
  const isMarked = input.options?.scope === 'nodes';
  // On the whole canvas, it makes no difference whether all is selected or nothing.
  const areSelected = isMarked && !isAll && !(isWhole && !arePiled(cards));
  const related = new Set(edges.flatMap(({ source, target }) => [source, target]));
  const inOrder = (laid: readonly LinedCard[]) => {
    const even = tidiest(laid, placedAs(laid, areSelected));
    // What somebody marks gets into line in any case.
    if (areSelected && areCards && linedParts(even).length > 1) return tidied(inRoughLines(laid));
    const level = keptLevel(laid, even, contents);
    if (areSelected || !(isAll || room)) return level;
    return leastMoved(laid, isAll ? noneLoose(laid, level, { contents, related }) : level, contents, room);
  };
  // Whoever marks cards that form a line means just these, also where there are no others.
  const line = isMarked && !isWhole && areCards ? inSingleLine(cards) : undefined;
  const inRoom = line && room ? movedTo(notBefore(room, boundsOf(line)), line) : line;
  const placed = inRoom ?? whileTidier(cards, contents, inOrder);
  const isWithin = placed.every(isWithinVevavi);
  // Too close to the last corner of the canvas for all of them.
  if (!isWithin && isAll) return inOrderOfRelations(input);
  const nodeIds = nodes.map(({ id }) => id);
  const componentCount = graphComponents(nodeIds, edges).length;
  return vevaviLayoutResult(isWithin ? placed : cards, nodeIds, componentCount);
}

type InLine = (cards: readonly LinedCard[]) => readonly LinedCard[];

interface CardsToLine {
  sizes?: VevaviNodeSizes;
  groupIds?: ReadonlySet<string>;
  /** The widths of pictures without their captions. */
  widths?: ReadonlyMap<string, number>;
}

export function linedCard(node: VevaviNode, { sizes, groupIds, widths }: CardsToLine): LinedCard {
  const isGroup = groupIds?.has(node.id) ?? false;
  const hasNameAbove = !isGroup && (node.kind !== 'instruction' || hasTitleAbove(node.data));
  return { ...vevaviCard(node, sizes), hasNameAbove, isGroup, seenWidth: isGroup ? undefined : widths?.get(node.id) };
}

const notBefore = (room: Point, { x, y }: Point) => ({ x: Math.max(room.x, x), y: Math.max(room.y, y) });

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
  const placed = tidied(blocks).flatMap(({ x, y }, at) => {
    const block = blocks[at]!;
    return block.cards.map((card) => ({ ...card, x: card.x + x - block.x, y: card.y + y - block.y }));
  });
  return inOrderOf(cards, placed);
}

/** Lines depend on which of two cards comes first that begin at the same place. */
function inOrderOf(cards: readonly VevaviCard[], placed: readonly VevaviCard[]): VevaviCard[] {
  const places = new Map(placed.map((card) => [card.nodeId, card]));
  return cards.map(({ nodeId }) => places.get(nodeId)!);
}

/** A card that lies on a single other one is no pile: there is room for it in their row. */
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
        if (isMostlyOn(member, other) && left.delete(other)) pile.push(other);
      }
    }
    piles.push(...(pile.length > 2 ? [pile] : pile.map((member): [VevaviCard] => [member])));
  }
  return piles;
}

/** Some lines depend on where others have gone, so this takes a few turns. */
const tidied = (cards: readonly VevaviCard[], inLine: InLine = inEvenLines) => inLine(inLine(inLine(cards)));

/** Goes on as long as each turn leaves fewer faults. So it comes to an end, and finds nothing more to do there at the next press. */
function whileTidier(cards: readonly LinedCard[], contents: GroupContents, inLine: InLine): readonly LinedCard[] {
  let placed = cards;
  for (;;) {
    const next = inLine(placed);
    if (seenFaults(placed, next, contents) >= seenFaults(placed, placed, contents)) return placed;
    placed = next;
  }
}

const arePiled = (cards: readonly VevaviCard[]) => newcomersAmong(cards).piled.some(({ others }) => others.length > 0);

const placesOf = (cards: readonly VevaviCard[]) => cards.map(({ x, y }) => `${x},${y}`).join(' ');

/** Whether no two stand in one row or column. */
function areScattered(cards: readonly VevaviCard[]): boolean {
  const areApart = (one: Rectangle, other: Rectangle) => {
    const { width, height } = boundsOf([one, other]);
    return width >= one.width + other.width && height >= one.height + other.height;
  };
  return cards.every((card, at) => cards.slice(at + 1).every((other) => areApart(card, other)));
}

/** Cards of which less lies on one another were meant to stand one after the other. */
function isMostlyOn(one: Rectangle, other: Rectangle): boolean {
  const { width, height } = boundsOf([one, other]);
  return (
    one.width + other.width - width > 0.75 * Math.min(one.width, other.width) &&
    one.height + other.height - height > 0.75 * Math.min(one.height, other.height)
  );
}

/**
 * Cards as they were put in line, or in a grid where that is much tidier. They stay as they were where more order would be lost
 * than won. Those that lie on one another have to go apart in any case.
 */
function tidiest(cards: readonly LinedCard[], placed: readonly VevaviCard[]): readonly VevaviCard[] {
  if (arePiled(cards)) return placed;
  const faults = faultsOf(cards, placed);
  const grid = faults > 0 ? inGrid(cards, { areInPlace: placesOf(cards) === placesOf(placed) }) : undefined;
  return grid && 2 * faultsOf(cards, grid) <= faults ? grid : withoutLoss(cards, placed);
}

/**
 * Cards as they were put in line, but parts of which one still stands in no line with others in the rows that they form only
 * roughly, where that is tidier. Related cards may stand anywhere between those that they connect.
 */
function noneLoose(
  cards: readonly LinedCard[],
  placed: readonly LinedCard[],
  { contents, related }: { contents: GroupContents; related: ReadonlySet<string> },
) {
  const seen = [...seenCards(placed, contents), ...placed.filter(({ isGroup }) => isGroup)];
  const alone = new Set(linedParts(seen).flatMap((part) => (part.length === 1 ? part[0]!.nodeId : [])));
  let best = placed;
  for (const part of closeParts(cards.filter(({ isGroup }) => !isGroup))) {
    if (part.length < 3 || !part.some(({ nodeId }) => alone.has(nodeId))) continue;
    if (part.some(({ nodeId }) => related.has(nodeId))) continue;
    const rough = new Map(tidied(inRoughLines(part)).map((card) => [card.nodeId, card]));
    const next = best.map((card) => ({ ...card, ...rough.get(card.nodeId) }));
    if (seenFaults(cards, next, contents) < seenFaults(cards, best, contents)) best = next;
  }
  return best;
}

/**
 * Leaves cards where they were that have gone the same way on an axis, and takes the way back that all have gone, if the canvas is
 * as tidy with that: only what stands out of line moves. In a group none goes back beyond its room.
 */
function leastMoved(before: readonly LinedCard[], after: readonly LinedCard[], contents: GroupContents, room?: Point) {
  let best = { cards: after, moves: movesTo(before, after), faults: seenFaults(before, after, contents) };
  for (const axis of ['x', 'y'] as const) {
    const { cards: start } = best;
    const ways = start.map((card, at) => card[axis] - before[at]![axis]);
    const together = [...listsByKey(ways.map((way) => [way, way] as const)).values()]
      .filter(([way, ...others]) => way !== 0 && others.length > 0)
      .sort((one, other) => other.length - one.length);
    for (const [usual] of together.slice(0, mostWays)) {
      const staying = best.cards.map((card, at) =>
        ways[at] === usual ? { ...card, [axis]: before[at]![axis] } : card,
      );
      const back = start.map((card, at) => (ways[at] === 0 ? card : { ...card, [axis]: card[axis] - usual! }));
      for (const cards of room ? [staying] : [staying, back]) {
        const moves = movesTo(before, cards);
        const faults = moves < best.moves ? seenFaults(before, cards, contents) : Infinity;
        if (faults <= best.faults) best = { cards, moves, faults };
      }
    }
  }
  return best.cards;
}

const mostWays = 8;

const movesTo = (before: readonly LinedCard[], after: readonly LinedCard[]) =>
  after.filter((card, at) => card.x !== before[at]!.x || card.y !== before[at]!.y).length;
