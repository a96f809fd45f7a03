import type { Point, Rectangle, Size } from '../../../shared/contracts/foundation.js';
import { newCardGaps } from '../../../shared/vevavi/new-card-gaps.js';
import { DRAFT_NODE_CARD_SIZE } from '../../../shared/vevavi/vevavi-node-geometry.js';
import { overlaps } from '../rules/rectangles.js';
import { writtenCardSize } from './expected-card.js';

/** A card that was put down on purpose may stand nearer, but not so near that handles and titles touch. */
const leastGap = 40;

/** Where a new card has to be put for the point to lie in its middle. */
export function draftPlaceAround({ x, y }: Point): Point {
  const half = DRAFT_NODE_CARD_SIZE / 2;
  return { x: Math.round(x - half), y: Math.round(y - half) };
}

/** What a draft takes, also after somebody has written in it. */
const room: Size = { width: writtenCardSize.width, height: DRAFT_NODE_CARD_SIZE };

/** How many cards in view are looked at for a place beside them. */
const mostNeighbours = 200;

/**
 * The wished place and, in case cards lie there, the nearest ones in view to the right of or below a card, then to the left of
 * or above one: a new card must hide none, and the view need not move for it. Where there is no room in view, the next place
 * to the right of the cards.
 */
export function freeDraftPlaces(wished: Point, cards: readonly Rectangle[], view: Rectangle): Point[] {
  // Any of them may be a draft.
  const grown = cards.map((card) => ({ ...card, width: Math.max(card.width, room.width) }));
  const seen = grown.filter((card) => overlaps(card, view));
  const isFree = (place: Point) => !seen.some((card) => overlaps(card, { ...place, ...room }, leastGap));
  const last = { x: view.x + view.width - room.width, y: view.y + view.height - room.height };
  const intoView = ({ x, y }: Point) => ({
    x: Math.max(Math.ceil(view.x), Math.min(Math.ceil(x), Math.floor(last.x))),
    y: Math.max(Math.ceil(view.y), Math.min(Math.ceil(y), Math.floor(last.y))),
  });
  const distance = ({ x, y }: Point) => Math.hypot(x - wished.x, y - wished.y);
  const nearest = (placesAt: (card: Rectangle) => Point[]) => {
    const places = seen.slice(0, mostNeighbours).flatMap(placesAt).map(intoView).filter(isFree);
    return places.sort((a, b) => distance(a) - distance(b));
  };
  const places = [
    ...[wished].filter(isFree),
    ...nearest(({ x, y, width, height }) => [
      { x: x + width + newCardGaps.beside, y },
      { x, y: y + height + newCardGaps.below },
    ]),
    ...nearest(({ x, y }) => [
      { x: x - room.width - newCardGaps.beside, y },
      { x, y: y - room.height - newCardGaps.below },
    ]),
  ];
  return places.length ? places : [placeInRow(wished, grown)];
}

function placeInRow({ x, y }: Point, cards: readonly Rectangle[]): Point {
  const place = { x, y, ...room };
  for (const card of cards.toSorted((one, other) => one.x - other.x)) {
    if (overlaps(card, place, leastGap)) place.x = Math.ceil(card.x + card.width) + newCardGaps.beside;
  }
  return { x: place.x, y };
}
