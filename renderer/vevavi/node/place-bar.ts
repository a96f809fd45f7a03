import type { Point, Rectangle, Size } from '../../../shared/contracts/foundation.js';
import { coveredShare, overlaps } from '../rules/rectangles.js';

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

type WeighedCard = Rectangle & { weight?: number };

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
  /** The other cards in view: the next click may be for any of them. Those with more weight are covered last. */
  others?: readonly WeighedCard[];
  /** The place that the bar keeps. */
  stays?: number;
  /** Where the bar stood before the view moved: it goes on standing there unless that covers clearly more. */
  stood?: number;
}

type BarName = 'prompt' | 'tools';
export type BarSizes = Partial<Record<BarName, Size>>;
/** Each with the number of its place, in the order in which they have chosen. */
export type PlacedBars = Partial<Record<BarName, Rectangle & { choice: number }>>;

/** A prompt that is only a line opens when it is pressed, and has to have the room for it there. */
const lineHeight = 40;
const openedPrompt: Size = { width: 432, height: 144 };
/** Above, below and beside it. */
const placesAtCard = 4;

/**
 * Places the bars of a card clear of each other. They stay, whatever comes beside them, until the card or the view has gone
 * elsewhere, and a prompt that is pressed opens there.
 */
export function placeBars(
  scene: Pick<BarPlace, 'card' | 'stage' | 'others'>,
  sizes: BarSizes,
  /** Where they stood last, and what has become of the card and the view since then. */
  { stood, since }: { stood: PlacedBars; since: 'still' | 'moving' | 'moved' },
): PlacedBars {
  const placeInOrder = (names: Iterable<BarName>): PlacedBars => {
    const placed: PlacedBars = {};
    let taken: Rectangle | undefined;
    for (const name of names) {
      const [bar, before] = [sizes[name], stood[name]];
      if (!bar) continue;
      const above = name === 'prompt' && sizes.tools ? sizes.tools.height + barDistance : 0;
      const all: Omit<BarPlace, 'bar'> = { ...scene, side: name === 'tools' ? 'top' : 'bottom', above, taken };
      const room = name === 'prompt' && bar.height <= lineHeight ? openedPrompt : bar;
      const isSame = since === 'still' && before?.width === bar.width && before.height === bar.height;
      const choice = { [since === 'moved' ? 'stood' : 'stays']: before?.choice };
      const place = isSame ? before : placeBar({ ...all, bar: room, ...choice });
      taken = { ...place, ...room };
      const line = isSame ? before : placeBar({ ...all, bar, stays: place.choice });
      const x = between(line.x, place.x, place.x + room.width - bar.width);
      const y = between(line.y, place.y, place.y + room.height - bar.height);
      placed[name] = { ...bar, x, y, choice: place.choice };
    }
    return placed;
  };
  const first = since === 'moved' ? [] : (Object.keys(stood) as BarName[]);
  const placed = placeInOrder(new Set<BarName>([...first, 'prompt', 'tools']));
  const isAtEdge = since === 'moved' && (placed.prompt?.choice ?? 0) >= placesAtCard;
  // There the prompt grows upwards, out of a line on top of the tools.
  return isAtEdge ? placeInOrder(['tools', 'prompt']) : placed;
}

/** Puts a bar beside its card, or at the edge of the stage where it covers clearly less. `choice` says which place it has got. */
export function placeBar(wish: BarPlace): Point & { choice: number } {
  const { card, bar, stage, side, above = 0, taken, others = [], stays = -1, stood } = wish;
  const over = {
    x: card.x + card.width / 2 - bar.width / 2,
    y: card.y - titleHeight - barDistance - above - bar.height,
  };
  const under = { ...over, y: card.y + card.height + barDistance };
  const [usual, opposite] = side === 'top' ? [over, under] : [under, over];
  // A bar that is wider than its card would look in from the side where the card has gone.
  if (!overlaps(card, { x: 0, y: 0, ...stage })) return { x: -bar.width, y: usual.y, choice: 0 };

  const middle = card.y + card.height / 2 - bar.height / 2;
  const beside = [card.x + card.width + sideDistance, card.x - sideDistance - bar.width].map((x) => ({ x, y: middle }));
  const into = ({ x, y }: Point): Point => ({
    x: between(x, margins.side, stage.width - margins.side - bar.width),
    y: between(y, margins.top, stage.height - margins.bottom - bar.height),
  });
  const atCard = [usual, opposite, ...beside].map(into);
  const upperCorners = [margins.side, stage.width].map((x) => into({ x, y: margins.top }));
  const places = [...atCard, ...edgePlaces(wish), ...upperCorners];
  if (places[stays]) return { ...places[stays], choice: stays };

  const wholeCard = {
    weight: 3,
    x: card.x - handlesWidth,
    y: card.y - titleHeight - above,
    width: card.width + 2 * handlesWidth,
    height: card.height + titleHeight + above,
  };
  const inTheWay: WeighedCard[] = [wholeCard, ...(taken ? [taken] : []), ...others.map(withTitle)];
  // What somebody has opened is high: rather than far away it may cover a little at its card.
  const way = bar.height / 1_000;
  const costs = places.map((place, index) => {
    const shares = inTheWay.map((card) => (card.weight ?? 1) * coveredShare(card, { ...place, ...bar }));
    // Of two hidden cards one is enough.
    const covered = Math.max(...shares) + shares.reduce((sum, share) => sum + share) / 100;
    const isOverOwn = shares[0] || (taken && shares[1]);
    const [isAtCard, isCorner] = [index < atCard.length, index >= places.length - upperCorners.length];
    // The upper corners are far from most cards: only a free one is worth the way.
    if ((isAtCard && isOverOwn) || (isCorner && covered)) return Infinity;
    return covered + (isAtCard ? 0 : way) - (index === stood ? 1.1 * way : 0);
  });
  const choice = costs.indexOf(Math.min(...costs));
  return { ...places[choice]!, choice };
}

/** The lower edge beside the controls of the view, or above them where the stage is narrow; last of all the upper edge. */
function edgePlaces({ bar, stage, taken }: BarPlace): Point[] {
  const right = stage.width - margins.side - bar.width;
  const isWide = right >= viewControls.width;
  const left = isWide ? viewControls.width : margins.side;
  const lowest = stage.height - bar.height - (isWide ? viewControls.bottom : margins.bottom);
  const middle = between((stage.width - bar.width) / 2, left, right);
  const lowerEdge = [middle, left, right].map((x) => {
    const isTaken = taken && overlaps({ x, y: lowest, ...bar }, taken);
    return { x, y: isTaken ? taken.y - margins.side - bar.height : lowest };
  });
  return [...lowerEdge, { x: middle, y: margins.top }];
}

const withTitle = (card: WeighedCard): WeighedCard => ({
  ...card,
  y: card.y - titleHeight,
  height: card.height + titleHeight,
});

/** The widest that a bar may be. */
export const barRoom = (stage: Size) => Math.max(0, stage.width - 2 * margins.side);

/** The lower limit holds where the two contradict each other. */
const between = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));
