import type { Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import { newCardGaps } from '../../../../shared/vevavi/new-card-gaps.js';
import type { CanvasCard, CanvasInSight } from './canvas-in-sight.js';
import { inRows, resultsInRow, sidesOf } from './places-in-order.js';
import { RectangleGrid } from './rectangle-grid.js';
import { boundsOf, movedTo, overlapOf } from './rectangles.js';
import { nearestFreePosition, placementGap } from './vevavi-fragment-placement.js';
import { groupEdges, openGroups } from './vevavi-group-frames.js';

/**
 * Where further results go of a work that has its first one on a card: right behind that as one reads, where they are in sight,
 * or else as a block. They cover nothing. Who has ordered them at that card and sees it sees them come there, if need be partly,
 * or not at all where the view is full.
 */
export function resultsBesideFirst(
  canvas: CanvasInSight,
  first: CanvasCard,
  { sizes, isOfCard = false }: { sizes: readonly Size[]; isOfCard?: boolean },
): Rectangle[] {
  const { view } = canvas;
  const lines = linesFrom(first, sizes);
  const group = openGroups(canvas.groups).find(({ id }) => id === first.groupId);
  const taken = new RectangleGrid([...canvas.taken(group?.id), ...(group ? groupEdges(group) : [])], placementGap);
  const isFree = (card: Rectangle) => taken.isFree(card);
  const isWhollySeen = (card: Rectangle) => !view || overlapOf(card, view) > 0.99 * card.width * card.height;
  const inLine = lines.find((cards) => cards.every((card) => isFree(card) && isWhollySeen(card)));
  if (inLine) return inLine;

  const isBeside = isOfCard && canvas.sees(first);
  const room = inFreeRoom(canvas, first, { sizes, isOfCard });
  const way = room ? wayToFarthest(first, room) : Infinity;
  if (isBeside && way > farFromFirst) {
    const partlySeen = (unseen: number) =>
      togetherInSight(canvas.withMoreInSight(unseen, first), first, { sizes, isOfCard });
    const near = partlySeen(1 / 3);
    if (near && wayBetween(first, boundsOf(near)) < way / 2) return near;
    // Rather that than upon others.
    const clear = room ?? partlySeen(2 / 3);
    if (clear) return clear;
  }
  if (room) return room;
  const [usual] = lines;
  const block = boundsOf(usual);
  // Rather out of sight than upon others: nobody wants to clear away what was paid for.
  if (isBeside) {
    const wish = { places: sidesOf([first], block), card: { ...block, isByUser: true }, near: [first] };
    return movedTo(canvas.nearestRoom(wish), usual);
  }
  return usual.every(isFree) ? usual : movedTo(nearestFreePosition(block, block, taken, placementGap), usual);
}

/** Together, unless that is far from the first and single places are much closer to it. */
function inFreeRoom(
  canvas: CanvasInSight,
  first: CanvasCard,
  results: { sizes: readonly Size[]; isOfCard: boolean },
): Rectangle[] | undefined {
  const together = togetherInSight(canvas, first, results);
  const way = together ? wayToFarthest(first, together) : Infinity;
  const singly = way > farFromFirst ? singlyInSight(canvas, first, results) : undefined;
  return singly && wayToFarthest(first, singly) < way / 2 ? singly : together;
}

const farFromFirst = 320;

/** Free room for all of them, in rows of the length that brings them nearest to the first. */
function togetherInSight(
  canvas: CanvasInSight,
  first: CanvasCard,
  { sizes, isOfCard }: { sizes: readonly Size[]; isOfCard: boolean },
): Rectangle[] | undefined {
  let nearest: Rectangle[] | undefined;
  let least = Infinity;
  for (let rowLength = Math.min(sizes.length, resultsInRow); rowLength > 0; rowLength -= 1) {
    const cards = inRows(sizes, first, rowLength);
    const card = { ...boundsOf(cards), isByUser: isOfCard };
    const wish = { places: sidesOf([first], card), card, near: [first] };
    const place = isOfCard && canvas.sees(first) ? canvas.roomBeside(wish) : canvas.roomInSight(wish);
    const way = place ? wayBetween(first, { ...card, ...place }) : Infinity;
    if (!place || way >= least - worthShorterRows) continue;
    nearest = movedTo(place, cards);
    least = way;
  }
  return nearest;
}

const worthShorterRows = 48;

function singlyInSight(
  canvas: CanvasInSight,
  first: CanvasCard,
  { sizes, isOfCard }: { sizes: readonly Size[]; isOfCard: boolean },
): Rectangle[] | undefined {
  const placed: Rectangle[] = [];
  for (const size of sizes) {
    const card = { ...size, isByUser: isOfCard };
    const place = canvas.roomInSight({ places: sidesOf([first], size), card, near: [first] }, placed);
    if (!place) return undefined;
    placed.push({ ...size, ...place });
  }
  return placed;
}

const wayToFarthest = (first: Rectangle, cards: readonly Rectangle[]) =>
  Math.max(...cards.map((card) => wayBetween(first, card)));

/** How far apart their sides are. */
function wayBetween(one: Rectangle, other: Rectangle): number {
  const { width, height } = boundsOf([one, other]);
  return Math.hypot(Math.max(0, width - one.width - other.width), Math.max(0, height - one.height - other.height));
}

/**
 * Who compares results looks along a line that begins with the first, if need be closer together, or else ends with it. Where
 * one has no room, the others go on below the first, or else above.
 */
function linesFrom(first: Rectangle, sizes: readonly Size[]): [Rectangle[], ...Rectangle[][]] {
  const close = { beside: placementGap, below: placementGap };
  const wrapped = (rowLength: number, gaps = newCardGaps) => inRows([first, ...sizes], first, rowLength, gaps).slice(1);
  const besideOrNear = (gaps: typeof newCardGaps) => {
    const others = inRows(sizes, first, resultsInRow - 1, gaps);
    const { width, height } = boundsOf(others);
    const rightEnd = first.x + first.width - width;
    const [below, above] = [first.y + first.height + gaps.below, first.y - gaps.below - height];
    return [
      movedTo({ x: first.x - gaps.beside - width, y: first.y }, others),
      wrapped(3, gaps),
      wrapped(2, gaps),
      ...[below, above].flatMap((y) => [first.x, rightEnd].map((x) => movedTo({ x, y }, others))),
      wrapped(1, gaps),
    ];
  };
  return [wrapped(resultsInRow), wrapped(resultsInRow, close), ...besideOrNear(newCardGaps), ...besideOrNear(close)];
}
