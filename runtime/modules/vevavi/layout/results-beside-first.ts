import type { Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import { newCardGaps } from '../../../../shared/vevavi/new-card-gaps.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import { titleRoom } from '../../../../shared/vevavi/room-in-sight.js';
import type { CanvasCard, CanvasInSight, Wish } from './canvas-in-sight.js';
import { inRows, resultsInRow, sidesOf } from './places-in-order.js';
import { boundsOf, grownBy, movedTo, overlapOf } from './rectangles.js';
import { placementGap } from './vevavi-fragment-placement.js';
import { groupEdges, openGroups } from './vevavi-group-frames.js';

/** What pages leave free at the sides of the view, in pixels of the screen. */
const edge = 12;

/** What it counts, in pixels of way, when results lie beyond other cards, in shorter rows, out of sight, or before the first. */
const worth = { neighbour: 300, row: 32, sight: 250, order: 500 };
/** What a tool makes is no sequel: who has just used it wants to see that. */
const worthForTool = { ...worth, sight: 1_200, order: 0 };

/** Rows of this length can still be compared at a glance, where that is the only way to have one. */
const longestRow = 6;

/** How far results may lie from the first for a folded group to keep the room that it needs when it is open. */
const farthestForGroup = 4 * newCardGaps.beside;

/**
 * Where further results go of a work that has its first one on a card: all of them together, in the order in which one reads,
 * right behind that or else close to it. They cover nothing, and rather leave the view than one another.
 */
export function resultsBesideFirst(
  canvas: CanvasInSight,
  first: CanvasCard,
  sizes: readonly Size[],
  worths = worth,
): Rectangle[] {
  const cards = bestBesideFirst(canvas, first, sizes, worths);
  const roomy = canvas.withRoomToUnfold();
  if (!roomy) return cards;
  const isFolded = canvas.groups.some(({ id, data }) => id === first.groupId && data.collapsed);
  const start = (isFolded && roomy.cards.find(({ id }) => id === first.id)) || first;
  const clear = bestBesideFirst(roomy, start, sizes, worths);
  const seen = (block: readonly Rectangle[]) => (canvas.view ? overlapOf(boundsOf(block), canvas.view) : 0);
  const isClose = apart(start, boundsOf(clear)).way <= farthestForGroup && seen(clear) >= seen(cards);
  return isClose ? clear : cards;
}

function bestBesideFirst(
  canvas: CanvasInSight,
  first: CanvasCard,
  sizes: readonly Size[],
  { neighbour, sight, order }: typeof worth,
): Rectangle[] {
  const group = openGroups(canvas.groups).find(({ id }) => id === first.groupId);
  const taken = canvas.taken(group?.id);
  const [others, withGaps] = [new RectangleGrid(taken), new RectangleGrid(taken, placementGap)];
  const edges = new RectangleGrid(group ? groupEdges(group) : []);
  const view = canvas.sees(first) ? canvas.view : undefined;

  const isFree = (cards: readonly Rectangle[]) => cards.every((card) => withGaps.isFree(card));
  const isOnOneSide = (cards: readonly Rectangle[]) => edges.isFree(boundsOf(cards));
  const costOf = (cards: readonly Rectangle[]) => {
    const [next] = cards;
    const block = boundsOf(cards);
    const { way, between } = apart(first, block);
    const isBeyondOthers = way > 0 && !others.isFree(between);
    const isBefore = block.x + block.width <= first.x || block.y + block.height <= first.y;
    const size = cards.reduce((sum, { width, height }) => sum + width * height, 0);
    const seen = view ? cards.reduce((sum, card) => sum + overlapOf(card, view), 0) : size;
    return (
      Math.max(0, way - newCardGaps.beside) +
      Math.min(Math.abs(next!.x - first.x), Math.abs(next!.y - first.y)) / 2 +
      (isBeyondOthers ? neighbour : 0) +
      (isBefore ? order : 0) +
      sight * (1 - seen / size)
    );
  };
  const behind = behindFirst(first, sizes).filter(isFree);
  const inRoom = inFreeRoom(canvas, first, sizes, order > 0);
  // Between other cards and the edge of the view there may be room for exactly this.
  const atEdge = inRoom
    .map(({ cards, cost }) => ({ cards: view ? broughtInto(grownBy(edge / canvas.zoom, view), cards) : cards, cost }))
    .filter(({ cards }) => cards.every((card) => others.isFree(titleRoom(card))));
  const blocks = [...behind.map((cards) => ({ cards, cost: 0 })), ...inRoom, ...atEdge]
    .filter(({ cards }) => isOnOneSide(cards))
    .map(({ cards, cost }) => ({ cards, cost: cost + costOf(cards) }));
  return blocks.reduce((best, one) => (one.cost < best.cost - 1 ? one : best)).cards;
}

/** Moved by as little as brings them into the area, as far as they have room there. */
function broughtInto({ x, y, width, height }: Rectangle, cards: readonly Rectangle[]): Rectangle[] {
  const block = boundsOf(cards);
  const place = {
    x: Math.max(x, Math.min(block.x, x + width - block.width)),
    y: Math.max(y, Math.min(block.y, y + height - block.height)),
  };
  return movedTo(place, cards);
}

/** Where a tool lays what it makes from this card, as a block of this size. */
export const besideSource = (canvas: CanvasInSight, source: CanvasCard, size: Size): Rectangle =>
  resultsBesideFirst(canvas, source, [size], worthForTool)[0]!;

/** Right after the first: in one row, if need be closer together, or else in shorter ones. */
function behindFirst(first: Rectangle, sizes: readonly Size[]): Rectangle[][] {
  const close = { beside: placementGap, below: placementGap };
  const [usual, ...others] = rowLengths(sizes.length + 1);
  const inRowsOf = (length: number, gaps: typeof close) => inRows([first, ...sizes], first, length, gaps).slice(1);
  return [
    ...[newCardGaps, close].map((gaps) => inRowsOf(usual!, gaps)),
    ...[newCardGaps, close].flatMap((gaps) => others.map((length) => inRowsOf(length, gaps))),
  ];
}

/** The usual one, shorter ones, and the one that has all. */
function rowLengths(count: number): number[] {
  const usual = Array.from({ length: Math.min(count, resultsInRow) }, (_, by) => by + 1).reverse();
  return count > resultsInRow && count <= longestRow ? [...usual, count] : usual;
}

/** The nearest free room for all of them, in sight, partly in sight and anywhere, in rows of each length. */
function inFreeRoom(canvas: CanvasInSight, first: CanvasCard, sizes: readonly Size[], isSequel: boolean) {
  return rowLengths(sizes.length).flatMap((length, at) => {
    const cards = inRows(sizes, first, length);
    const card = { ...boundsOf(cards), isByUser: true };
    const sides = sidesOf([first], card);
    const [right, below] = sides;
    const behind: Wish['places'] = [
      right,
      below!,
      { ...right, y: first.y + first.height - card.height },
      { ...below!, x: first.x + first.width - card.width },
    ];
    const wishFor = (places: Wish['places']) => ({ places, card, near: [first] });
    const seen = canvas.sees(first)
      ? [canvas, canvas.withMoreInSight(2 / 3, first), canvas.withMoreInSight(1, card)]
      : [];
    const roomFor = (wish: Wish) =>
      [...seen.map((there) => there.roomBeside(wish)), canvas.nearestRoom(wish)].filter((place) => place !== undefined);
    const after = roomFor(wishFor(behind));
    const found = isSequel ? after : [...roomFor(wishFor(sides)), ...after.filter(({ x }) => x >= first.x)];
    return found.map((place) => ({ cards: movedTo(place, cards), cost: at * worth.row }));
  });
}

/** How far the sides of two cards lie from one another, and what lies between these. */
function apart(one: Rectangle, other: Rectangle): { way: number; between: Rectangle } {
  const along = (start: number, length: number, otherStart: number, otherLength: number) => {
    const [from, to] = [Math.max(start, otherStart), Math.min(start + length, otherStart + otherLength)];
    return { gap: Math.max(0, from - to), from: Math.min(from, to), length: Math.abs(to - from) };
  };
  const across = along(one.x, one.width, other.x, other.width);
  const down = along(one.y, one.height, other.y, other.height);
  const between = { x: across.from, y: down.from, width: across.length, height: down.length };
  return { way: Math.hypot(across.gap, down.gap), between };
}
