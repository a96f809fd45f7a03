import type { Point, Rectangle, Size } from '../../../shared/contracts/foundation.js';

export const barDistance = 16;
/** The distance from the sides of a card, where its grips are. */
const sideDistance = 32;
/** What its grips and the handles of its lines take there. */
const handlesWidth = 24;
/** The height of the title over a card. */
const titleHeight = 20;
/** Around the bars of the canvas itself. */
const margins = { top: 64, bottom: 72, side: 8 };
/** The controls of the view, in the lower left corner, with the room around them. */
const viewControls = { width: 270, bottom: 16 };

export interface BarPlace {
  /** Where the card lies on the screen. All of these are places and sizes there. */
  card: Rectangle;
  bar: Size;
  stage: Size;
  side: 'top' | 'bottom';
  /** What another bar needs above the card. */
  above?: number;
  /** Where another bar stands. */
  taken?: Rectangle;
  /** The cards from which this one is made: who works on it looks at them, too. */
  sources?: readonly Rectangle[];
  /** The other cards in view: the next click may be for any of them. */
  others?: readonly Rectangle[];
  /** Which place the bar has: one that grows must not leave it under the hand. */
  stays?: number;
  /** Where the bar stands: at its card it goes on standing there as long as that covers nothing. */
  stood?: number;
}

/**
 * Puts a bar beside its card where it covers no card, and otherwise at the edge of the stage, where it covers the least of
 * any. `choice` says which of its places it has got.
 */
export function placeBar(wish: BarPlace): Point & { choice: number } {
  const { card, bar, stage, side, above = 0, taken, sources = [], others = [], stays, stood = -1 } = wish;
  const over = {
    x: card.x + card.width / 2 - bar.width / 2,
    y: card.y - titleHeight - barDistance - above - bar.height,
  };
  const under = { ...over, y: card.y + card.height + barDistance };
  const [usual, opposite] = side === 'top' ? [over, under] : [under, over];
  // A bar that is wider than its card would look in from the side where the card has gone.
  if (isApart(card, { x: 0, y: 0, ...stage })) return { x: -bar.width, y: usual.y, choice: 0 };

  const middle = card.y + card.height / 2 - bar.height / 2;
  const beside = [card.x + card.width + sideDistance, card.x - sideDistance - bar.width].map((x) => ({ x, y: middle }));
  const into = ({ x, y }: Point): Point => ({
    x: between(x, margins.side, stage.width - margins.side - bar.width),
    y: between(y, margins.top, stage.height - margins.bottom - bar.height),
  });
  const atCard = [usual, opposite, ...beside].map(into);
  const upperCorners = [margins.side, stage.width].map((x) => into({ x, y: margins.top }));
  const places = [...atCard, ...edgePlaces(wish), ...upperCorners];
  const kept = stays === undefined ? undefined : places[stays];
  if (stays !== undefined && kept) return { ...kept, choice: stays };

  const wholeCard = {
    x: card.x - handlesWidth,
    y: card.y - titleHeight - above,
    width: card.width + 2 * handlesWidth,
    height: card.height + titleHeight + above,
  };
  const inTheWay = [
    { weight: 3, cards: [wholeCard] },
    { weight: 2, cards: sources.map(withTitle) },
    { weight: 1, cards: [...others.map(withTitle), ...(taken ? [taken] : [])] },
  ];
  const covered = places.map((place) => {
    const shares = inTheWay.flatMap(({ weight, cards }) =>
      cards.map((card) => weight * coveredShare(card, { ...place, ...bar })),
    );
    // A card that can still be seen and pressed is better than a hidden one, and of two hidden ones one is enough.
    return Math.max(...shares) + shares.reduce((sum, share) => sum + share) / 100;
  });
  const free = stood < atCard.length && covered[stood] === 0 ? stood : covered.indexOf(0);
  // The upper corners are far from most cards: only a free one is worth the way.
  const leastAtEdge = Math.min(...covered.slice(atCard.length, -upperCorners.length));
  const least = covered.indexOf(leastAtEdge, atCard.length);
  const choice = free === -1 ? least : free;
  return { ...places[choice]!, choice };
}

/** The lower edge beside the controls of the view, or above them where the stage is narrow; last of all the upper edge. */
function edgePlaces({ bar, stage, taken }: BarPlace): Point[] {
  const right = stage.width - margins.side - bar.width;
  const isWide = right >= viewControls.width;
  const left = isWide ? viewControls.width : margins.side;
  const lowest = stage.height - bar.height - (isWide ? viewControls.bottom : margins.bottom);
  const middle = between((stage.width - bar.width) / 2, left, right);
  const places = [middle, left, right].map((x) => ({ x, y: lowest }));
  const onTopOf = (other: Rectangle) => other.y - margins.side - bar.height;
  const isFree = (place: Point) => !taken || isApart({ ...place, ...bar }, taken);
  return [
    ...places.map((place) => (taken && !isFree(place) ? { ...place, y: onTopOf(taken) } : place)),
    { x: middle, y: margins.top },
  ];
}

const withTitle = (card: Rectangle): Rectangle => ({
  ...card,
  y: card.y - titleHeight,
  height: card.height + titleHeight,
});

const isApart = (one: Rectangle, other: Rectangle): boolean => coveredShare(one, other) === 0;

/** How much of the first lies under the other. */
function coveredShare(one: Rectangle, other: Rectangle): number {
  const width = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x);
  const height = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y);
  return width > 0 && height > 0 ? (width * height) / (one.width * one.height) : 0;
}

/** The widest that a bar may be. */
export const barRoom = (stage: Size) => Math.max(0, stage.width - 2 * margins.side);

/** The lower limit holds where the two contradict each other. */
const between = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));
