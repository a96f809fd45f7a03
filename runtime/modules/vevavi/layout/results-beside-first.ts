import type { Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import { newCardGaps } from '../../../../shared/vevavi/new-card-gaps.js';
import type { CanvasCard, CanvasInSight } from './canvas-in-sight.js';
import { placesAtHand } from './places-at-hand.js';
import { inRows, resultsInRow, sidesOf } from './places-in-order.js';
import { RectangleGrid } from './rectangle-grid.js';
import { boundsOf, movedTo, overlapOf } from './rectangles.js';
import { nearestFreePosition, placementGap } from './vevavi-fragment-placement.js';

/**
 * Where further results go of a work that has its first one on a card: in line with that where they are in sight, or else as a
 * block that covers nothing. Who has ordered them at that card and sees it sees them come there, if need be on top of others.
 */
export function resultsBesideFirst(
  canvas: CanvasInSight,
  first: CanvasCard,
  { sizes, isOfCard = false }: { sizes: readonly Size[]; isOfCard?: boolean },
): Rectangle[] {
  const { view } = canvas;
  const lines = linesFrom(first, sizes);
  const taken = new RectangleGrid(canvas.taken(), placementGap);
  const isFree = (card: Rectangle) => taken.isFree(card);
  const isWhollySeen = (card: Rectangle) => !view || overlapOf(card, view) > 0.99 * card.width * card.height;

  const inLine = lines.find((cards) => cards.every((card) => isFree(card) && isWhollySeen(card)));
  const free = inLine ?? inFreeRoom(canvas, first, { sizes, isOfCard });
  if (free) return free;
  const [usual] = lines;
  const block = boundsOf(usual);
  if (isOfCard && canvas.sees(first)) {
    const beside = canvas.leastCoveredBeside([first], block);
    return beside ? movedTo(beside, usual) : placesAtHand(lines, { taken: canvas.taken(first.groupId), view });
  }
  return usual.every(isFree) ? usual : movedTo(nearestFreePosition(block, block, taken, placementGap), usual);
}

/** Together, unless that is far from the first and single places are much closer to it. */
function inFreeRoom(
  canvas: CanvasInSight,
  first: CanvasCard,
  results: { sizes: readonly Size[]; isOfCard: boolean },
): Rectangle[] | undefined {
  const wayToFarthest = (cards: readonly Rectangle[]) => Math.max(...cards.map((card) => wayBetween(first, card)));
  const together = togetherInSight(canvas, first, results);
  const way = together ? wayToFarthest(together) : Infinity;
  const singly = way > farFromFirst ? singlyInSight(canvas, first, results) : undefined;
  return singly && wayToFarthest(singly) < way / 2 ? singly : together;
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

/** How far apart their sides are. */
function wayBetween(one: Rectangle, other: Rectangle): number {
  const { width, height } = boundsOf([one, other]);
  return Math.hypot(Math.max(0, width - one.width - other.width), Math.max(0, height - one.height - other.height));
}

/**
 * Who compares results looks along a line, with the first anywhere in it. Where it has no room, the others stand in one right
 * below or above the first, or in shorter ones that begin with it.
 */
function linesFrom(first: Rectangle, sizes: readonly Size[]): [Rectangle[], ...Rectangle[][]] {
  const onRight = (rowLength: number) => inRows([first, ...sizes], first, rowLength).slice(1);
  const others = inRows(sizes, first, resultsInRow - 1);
  const { width, height } = boundsOf(others);
  const rightEnd = first.x + first.width - width;
  const onLeft = movedTo({ x: first.x - newCardGaps.beside - width, y: first.y }, others);
  const [below, above] = [first.y + first.height + newCardGaps.below, first.y - newCardGaps.below - height];
  const closeBy = [below, above].flatMap((y) => [first.x, rightEnd].map((x) => movedTo({ x, y }, others)));
  const inRow =
    sizes.length < resultsInRow
      ? [newCardGaps.beside, placementGap].flatMap((gap) =>
          sizes.map((_, before) => rowAround(first, sizes, { before, gap })),
        )
      : [];
  return [onRight(resultsInRow), onLeft, ...inRow, onRight(3), onRight(2), ...closeBy, onRight(1)];
}

/** Results in one row with the first, some before it and the others behind. */
function rowAround(
  first: Rectangle,
  sizes: readonly Size[],
  { before, gap }: { before: number; gap: number },
): Rectangle[] {
  let x = sizes.slice(0, before).reduce((start, { width }) => start - width - gap, first.x);
  return sizes.map((size, index) => {
    if (index === before) x = first.x + first.width + gap;
    const card = { ...size, x, y: first.y };
    x += size.width + gap;
    return card;
  });
}
