import type { Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import { newCardGaps } from '../../../../shared/vevavi/new-card-gaps.js';
import type { CanvasCard, CanvasInSight } from './canvas-in-sight.js';
import { placesAtHand } from './places-at-hand.js';
import { inRows, resultsInRow } from './places-in-order.js';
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
  // A draft takes the size of its result, which is mostly that of the others.
  const isDraft = canvas.nodes.find(({ id }) => id === first.id)?.data.draft !== undefined;
  const lines = linesFrom({ ...first, ...(isDraft && sizes[0]) }, sizes);
  const taken = new RectangleGrid(canvas.taken(), placementGap);
  const isFree = (card: Rectangle) => taken.isFree(card);
  const isWhollySeen = (card: Rectangle) => !view || overlapOf(card, view) > 0.99 * card.width * card.height;

  const inLine = lines.find((cards) => cards.every((card) => isFree(card) && isWhollySeen(card)));
  if (inLine) return inLine;
  const [usual] = lines;
  const block = boundsOf(usual);
  const wish = { places: [block] as const, card: { ...block, isByUser: isOfCard }, near: [first] };
  const inSight = isOfCard && canvas.sees(first) ? canvas.roomBeside(wish) : canvas.roomInSight(wish);
  if (inSight) return movedTo(inSight, usual);
  if (isOfCard && canvas.sees(first)) {
    const beside = canvas.leastCoveredBeside([first], block);
    return beside ? movedTo(beside, usual) : placesAtHand(lines, { taken: canvas.taken(first.groupId), view });
  }
  return usual.every(isFree) ? usual : movedTo(nearestFreePosition(block, block, taken, placementGap), usual);
}

/**
 * Who compares results looks along a line. Where it has no room, the others stand in one right below or above the first, or in
 * shorter ones that begin with it.
 */
function linesFrom(first: Rectangle, sizes: readonly Size[]): [Rectangle[], ...Rectangle[][]] {
  const onRight = (rowLength: number) => inRows([first, ...sizes], first, rowLength).slice(1);
  const others = inRows(sizes, first, resultsInRow - 1);
  const { width, height } = boundsOf(others);
  const rightEnd = first.x + first.width - width;
  const onLeft = movedTo({ x: first.x - newCardGaps.beside - width, y: first.y }, others);
  const [below, above] = [first.y + first.height + newCardGaps.below, first.y - newCardGaps.below - height];
  const closeBy = [below, above].flatMap((y) => [first.x, rightEnd].map((x) => movedTo({ x, y }, others)));
  return [onRight(resultsInRow), onLeft, onRight(3), onRight(2), ...closeBy, onRight(1)];
}
