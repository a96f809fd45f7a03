import type { Point, Rectangle, Size } from '../../../shared/contracts/foundation.js';

export const barDistance = 16;
/** The height of the title over a card. */
const titleHeight = 20;
/** Around the bars of the canvas itself. */
const margins = { top: 64, bottom: 72, side: 8 };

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
  /** The cards that this one is made from. The user looks at them, so they are covered only where there is no other room. */
  sources?: readonly Rectangle[];
  /** Where the bar stands that has just grown: it must not leave its place under the hand. */
  stays?: 'above' | 'below';
}

/**
 * Puts a bar beside its card, never over it as long as there is room anywhere, and whole as long as the card can be
 * seen. Where the card has to make room for that, `lift` says how far up.
 */
export function placeBar({
  card,
  bar,
  stage,
  side,
  above = 0,
  taken,
  sources = [],
  stays,
}: BarPlace): Point & { lift?: number } {
  const free = {
    left: margins.side,
    top: margins.top,
    right: stage.width - margins.side,
    bottom: stage.height - margins.bottom,
  };
  const middle = { x: card.x + card.width / 2 - bar.width / 2, y: card.y + card.height / 2 - bar.height / 2 };
  const over = { ...middle, y: card.y - titleHeight - barDistance - above - bar.height };
  const under = { ...middle, y: card.y + card.height + barDistance };
  const usual = side === 'top' ? over : under;
  const isSeen = card.x < stage.width && card.y < stage.height && card.x + card.width > 0 && card.y + card.height > 0;
  if (!isSeen) return usual;

  const into = ({ x, y }: Point): Point => ({
    x: between(x, free.left, free.right - bar.width),
    y: between(y, free.top, free.bottom - bar.height),
  });
  const titledCard = { ...card, y: card.y - titleHeight - above, height: card.height + titleHeight + above };
  const isClear = (place: Point) =>
    [titledCard, taken].every((other) => !other || isApart({ ...place, ...bar }, other));
  const beside = [card.x + card.width + barDistance, card.x - barDistance - bar.width].map((x) => ({ x, y: middle.y }));
  const lowest = Math.max(...[card, ...sources].map(({ y, height }) => y + height));
  const underAll = { ...under, y: lowest + barDistance };
  const places = [usual, side === 'top' ? under : over, ...beside, underAll].map(into);
  const sink = free.top - over.y;
  if (stays === 'above' && sink > 0 && card.y + card.height + sink <= free.bottom) {
    return { ...into(over), lift: -sink };
  }
  const lift = card.y + card.height + barDistance + bar.height - free.bottom;
  const canLift = side === 'bottom' && lift > 0 && card.y - lift >= free.top + titleHeight + above;
  const clear = stays === 'below' && canLift ? [] : places.filter(isClear);
  const best = clear.find((place) => sources.every((source) => isApart({ ...place, ...bar }, source))) ?? clear[0];
  return best ?? { ...places[0]!, ...(canLift && { lift }) };
}

function isApart(one: Rectangle, other: Rectangle): boolean {
  return (
    one.x >= other.x + other.width ||
    other.x >= one.x + one.width ||
    one.y >= other.y + other.height ||
    other.y >= one.y + one.height
  );
}

/** The widest that a bar may be. */
export const barRoom = (stage: Size) => Math.max(0, stage.width - 2 * margins.side);

/** The lower limit holds where the two contradict each other. */
const between = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));
