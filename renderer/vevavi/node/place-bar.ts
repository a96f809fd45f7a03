import type { Point, Rectangle, Size } from '../../../shared/contracts/foundation.js';
import { openedPrompt } from '../../../shared/vevavi/room-in-sight.js';
import { coveredShare, overlaps } from '../rules/rectangles.js';

const barDistance = 16;
/** Tried one after the other. The least is clear of the grips at the corners, and the others still are at the card. */
const distances = [barDistance, 4, 36, 56];
/** Opened or where no place covers nothing else, a bar may stand this far from its card. */
const fartherDistances = [96, 136];
/** A line without room at its card rather stands near it than at the edge of the stage. */
const nearbyDistances = [barDistance, 56, ...fartherDistances, 176, 216, 256];
const nearbyAsides = Array.from({ length: 21 }, (_, step) => 30 * step - 300);
const mostDistance = 150;
/** Hidden under a bar, this much of another card is not missed. */
const rim = 3;
/** Nor this much, as long as a bar only goes along with its card. */
const rimOnTheWay = 8;
/** What the handles of its lines take at the sides of a card. */
const handlesWidth = 24;
/** The height of the title over a card. */
const titleHeight = 17;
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
  /** Where its tools stand. */
  tools?: Rectangle;
  /** The other cards in view: the next click may be for any of them. Those with more weight are covered last. */
  others?: readonly (Rectangle & { weight?: number })[];
  /** What was pressed to open the bar, or where it stood open before the view moved. */
  opensAt?: Rectangle;
}

/** A place that means the same for any size of the card and the bar. */
interface Standing {
  of: 'card' | 'tools' | 'stage';
  side: 'top' | 'bottom' | 'right' | 'left';
  distance: number;
  /** How far along that side: from 0, where both begin at one line, to 1, where both end at one. */
  share: number;
  /** How far from there. */
  aside?: number;
}

const shares = Array.from({ length: 33 }, (_, step) => step / 32);
const sides = ['bottom', 'top', 'right', 'left'] as const;
const standings = sides.flatMap((side) =>
  shares.flatMap((share): Standing[] => [
    ...[...distances, ...fartherDistances].map((distance) => ({ of: 'card' as const, side, distance, share })),
    { of: 'tools', side, distance: margins.side, share },
    ...(side === 'bottom' ? [{ of: 'stage' as const, side, distance: 0, share }] : []),
  ]),
);
const nearby = sides.flatMap((side) =>
  nearbyDistances.flatMap((distance) =>
    nearbyAsides.map((aside): Standing => ({ of: 'card', side, distance, share: 0.5, aside })),
  ),
);
const isAtCard = ({ of, distance, aside }: Standing) => of === 'card' && distances.includes(distance) && !aside;

type BarName = 'prompt' | 'tools';
export type BarSizes = Partial<Record<BarName, Size>>;
export type PlacedBars = Partial<Record<BarName, Rectangle & { at: Standing }>>;

/** Tools, and a prompt until it is pressed. */
const isLine = ({ height }: Size) => height <= 40;

/**
 * Places the bars of a card clear of each other. They stay until one lies where another card is clicked, and go along with
 * their own as long as they have room there. A prompt opens where its line was pressed.
 */
export function placeBars(
  scene: Pick<BarPlace, 'card' | 'stage' | 'others'>,
  sizes: BarSizes,
  /** Where they stood last, and what has become of the card and the view since then. */
  { stood, since }: { stood: PlacedBars; since: 'still' | 'moving' | 'moved' },
): PlacedBars {
  const placed: PlacedBars = {};
  for (const name of ['tools', 'prompt'] as const) {
    const [bar, before] = [sizes[name], stood[name]];
    if (!bar) continue;
    const { tools } = placed;
    const wish: BarPlace = { ...scene, bar, side: name === 'tools' ? 'top' : 'bottom', tools };
    const kept = before && { ...bar, ...pointOf(before.at, wish), at: before.at };
    const stays = kept && isLine(before) === isLine(bar) && (since === 'moving' || canStay(kept, wish, since));
    const opensAt = before && { ...before, ...pointOf(before.at, { ...wish, bar: before }) };
    placed[name] = stays ? kept : { ...bar, ...placeBar({ ...wish, opensAt }) };
  }
  return placed;
}

function canStay(place: Rectangle & { at: Standing }, wish: BarPlace, since: 'still' | 'moved'): boolean {
  const { bar, tools, others = [] } = wish;
  if (since === 'still') return !(tools && overlaps(place, tools)) && !(isLine(bar) && hidesMiddle(place, wish));
  const hidesOther = others.some((other) => overlaps(other, place, -rimOnTheWay));
  return isLine(bar) && isAtCard(place.at) && isInView(wish) && !hidesOther && !isOverOwn(place, wish);
}

const isInView = ({ card, stage }: BarPlace) => overlaps(card, { x: 0, y: 0, ...stage });

/** Where one clicks a card: around its middle. */
const hidesMiddle = (place: Rectangle, { others = [] }: Pick<BarPlace, 'others'>) =>
  others.some(({ x, y, width, height }) =>
    overlaps({ x: x + width / 4, y: y + height / 4, width: width / 2, height: height / 2 }, place),
  );

function isOverOwn(place: Rectangle, { card, tools }: BarPlace): boolean {
  return overlaps(withItsParts(card), place) || Boolean(tools && overlaps(tools, place, margins.side - 1));
}

/** A card with its title and handles. */
const withItsParts = ({ x, y, width, height }: Rectangle): Rectangle => ({
  x: x - handlesWidth,
  y: y - titleHeight,
  width: width + 2 * handlesWidth,
  height: height + titleHeight,
});

/**
 * Puts a bar where it covers no other card: at its own, as near as it can to the middle of the usual side, else beside the
 * tools, near the card or at the lower edge of the stage. What somebody has opened rather covers a part of others than stand
 * far from its card.
 */
export function placeBar(wish: BarPlace): Point & { at: Standing } {
  const { card, bar, side, tools, opensAt } = wish;
  const usual: Standing = { of: 'card', side, distance: barDistance, share: 0.5 };
  // A bar that is wider than its card would look in from the side where the card has gone.
  if (!isInView(wish)) return { x: -bar.width, y: pointOf(usual, wish).y, at: usual };

  const middles = {
    card: pointOf(usual, wish),
    tools: pointOf({ ...usual, of: 'tools', side: 'top' }, wish),
    stage: pointOf({ ...usual, of: 'stage' }, wish),
  };
  const costOf = (at: Standing, all: NonNullable<BarPlace['others']>): number => {
    if (at.of === 'tools' && !tools) return Infinity;
    const place = { ...bar, ...pointOf(at, wish) };
    const others = all.filter((other) => overlaps(other, place));
    const hidden = others.reduce((sum, other) => sum + (other.weight ?? 1) * coveredShare(other, place), 0);
    const way = Math.hypot(place.x - middles[at.of].x, place.y - middles[at.of].y) / 1_000;
    if (isOverOwn(place, wish)) {
      return at.of === 'stage' ? 1_000 + hidden + coveredShare(withItsParts(card), place) + way : Infinity;
    }
    if (!isLine(bar)) {
      const isElsewhere = opensAt && coveredShare(opensAt, place) < 0.99;
      const isPressed = opensAt && isLine(opensAt) && !isElsewhere;
      const isFar = !isPressed && !overlaps(card, place, mostDistance);
      const loose = at.of === 'card' ? Math.abs(at.distance - barDistance) / 150 : 1;
      return hidden + way + loose + (isElsewhere ? 10 : 0) + (isFar ? 100 + 10 * way : 0);
    }
    if (others.some((other) => overlaps(other, place, -rim))) {
      return (hidesMiddle(place, { others }) ? 200 : 100) + (at.of === 'stage' ? 0 : 50) + hidden + way / 100;
    }
    if (at.of !== 'card') return way + (at.of === 'tools' ? 1 : 3);
    // Near its card it may stand on any side.
    if (!isAtCard(at)) return 2 + (at.distance + Math.abs(at.aside ?? 0) / 2) / 1_000;
    // A prompt that could not open here stands rather beside the tools.
    const opened = { ...openedPrompt, ...pointOf(at, { ...wish, bar: openedPrompt }) };
    return way + (side === 'bottom' && isOverOwn(opened, wish) ? 1.1 : 0);
  };
  const places = isLine(bar) ? [...standings, ...nearby] : standings;
  // Other cards only add to it, and there may be thousands: so the best places come first, and most need no look at them.
  const leastCosts = places.map((at) => costOf(at, []));
  let [best, cost] = [0, Infinity];
  for (const index of [...places.keys()].sort((one, other) => leastCosts[one]! - leastCosts[other]!)) {
    if (leastCosts[index]! > cost) break;
    const next = costOf(places[index]!, wish.others ?? []);
    if (next < cost || (next === cost && index < best)) [best, cost] = [index, next];
  }
  const at = places[best]!;
  return { ...pointOf(at, wish), at };
}

function pointOf({ of, side, distance, share, aside = 0 }: Standing, { card, bar, stage, tools }: BarPlace): Point {
  if (of === 'stage') return atLowerEdge(share, { bar, stage, tools });
  const one = (of === 'tools' && tools) || card;
  const [title, grips] = one === card ? [titleHeight, barDistance] : [0, 0];
  const x = one.x + share * (one.width - bar.width) + aside;
  const y = one.y + share * (one.height - bar.height) + aside;
  const place = {
    top: { x, y: one.y - title - distance - bar.height },
    bottom: { x, y: one.y + one.height + distance },
    right: { x: one.x + one.width + grips + distance, y },
    left: { x: one.x - grips - distance - bar.width, y },
  }[side];
  return {
    x: between(place.x, margins.side, stage.width - margins.side - bar.width),
    y: between(place.y, margins.top, stage.height - margins.bottom - bar.height),
  };
}

/** Beside the controls of the view, or above them where the stage is narrow. */
function atLowerEdge(share: number, { bar, stage, tools }: Pick<BarPlace, 'bar' | 'stage' | 'tools'>): Point {
  const right = stage.width - margins.side - bar.width;
  const isWide = right >= viewControls.width;
  const left = isWide ? viewControls.width : margins.side;
  const x = between(share * (stage.width - bar.width), left, right);
  const y = stage.height - bar.height - (isWide ? viewControls.bottom : margins.bottom);
  return { x, y: tools && overlaps({ x, y, ...bar }, tools) ? tools.y - margins.side - bar.height : y };
}

/** The widest that a bar may be. */
export const barRoom = (stage: Size) => Math.max(0, stage.width - 2 * margins.side);

/** The lower limit holds where the two contradict each other. */
const between = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));
