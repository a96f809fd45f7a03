import type { Point, Rectangle, Size } from '../../../shared/contracts/foundation.js';
import { openedPrompt } from '../../../shared/vevavi/room-in-sight.js';
import { coveredShare, overlaps } from '../rules/rectangles.js';

const barDistance = 16;
/** Tried one after the other. The least is clear of the grips at the corners, and the others still are at the card. */
const distances = [barDistance, 4, 36, 56];
/** What somebody has opened may stand this far from its card. */
const fartherDistances = [96, 136, 168, 200];
const mostDistance = 214;
/** A bar without room at its card is a button in one of its corners. */
export const foldedBar: Size = { width: 28, height: 28 };
/** What is narrower has only its button to show. */
const leastLine = 60;
/** How far the button lies from the sides of a card in which it has room. */
const foldedInset = 8;
/** Hidden under a bar, this much of another card is not missed. */
const rim = 3;
/** Nor this much, as long as a bar only goes along with its card. */
const rimOnTheWay = 8;
/** What the handles of its lines take at the sides of a card. */
const handlesWidth = 24;
/** The height of the title over a card. */
export const titleHeight = 17;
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
}

const shares = Array.from({ length: 33 }, (_, step) => step / 32);
const sides = ['bottom', 'top', 'right', 'left'] as const;
const along = (of: Standing['of'], side: Standing['side'], distance: number) =>
  shares.map((share): Standing => ({ of, side, distance, share }));
const placesAtCard = sides.flatMap((side) => [
  ...distances.flatMap((distance) => along('card', side, distance)),
  ...along('tools', side, margins.side),
]);
const placesWhenOpened = [
  ...placesAtCard,
  ...sides.flatMap((side) => fartherDistances.flatMap((distance) => along('card', side, distance))),
  ...along('stage', 'bottom', 0),
];

export type BarName = 'prompt' | 'tools';
export type BarSizes = Partial<Record<BarName, Size>>;
/** A bar that has no standing is folded into a button. */
export type PlacedBars = Partial<Record<BarName, Rectangle & { at?: Standing }>>;

/** Tools, and a prompt until it is pressed. */
export const isLine = ({ height }: Size) => height <= 40;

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
    const wish: BarPlace = { ...scene, bar, side: name === 'tools' ? 'top' : 'bottom', tools: placed.tools };
    const kept = before?.at && { ...bar, ...pointOf(before.at, wish), at: before.at };
    const stays =
      kept && isInView(wish) && isLine(before) === isLine(bar) && (since === 'moving' || canStay(kept, wish, since));
    const opensAt = before?.at && { ...before, ...pointOf(before.at, { ...wish, bar: before }) };
    // While the view moves, what is folded stays so.
    const isFolded = isLine(bar) && (bar.width < leastLine || (before && !before.at && since === 'moving'));
    const at = isFolded ? undefined : placeBar({ ...wish, opensAt });
    placed[name] = (stays && kept) || (at ? { ...bar, ...at } : foldedPlace(name, wish));
  }
  return placed;
}

function canStay(place: Rectangle & { at: Standing }, wish: BarPlace, since: 'still' | 'moved'): boolean {
  const { bar, tools, others = [] } = wish;
  if (since === 'still') {
    return isLine(bar) ? !isOverOwn(place, wish) && !hidesMiddle(place, wish) : !(tools && overlaps(place, tools));
  }
  const hidesOther = others.some((other) => overlaps(other, place, -rimOnTheWay));
  return isLine(bar) && !hidesOther && !isOverOwn(place, wish);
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
 * Puts a bar at its card where it covers no other one, as near as it can to the middle of the usual side. What is only a line
 * has no place where there is no such room. What somebody has opened rather covers a part of others, or lies at the lower edge
 * of the stage.
 */
export function placeBar(wish: BarPlace): (Point & { at: Standing }) | undefined {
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
    const way = Math.hypot(place.x - middles[at.of].x, place.y - middles[at.of].y) / 1_000;
    if (isLine(bar)) {
      if (isOverOwn(place, wish) || others.some((other) => overlaps(other, place, -rim))) return Infinity;
      // Below a picture one writes what it shows.
      if (side === 'top' && at.side === 'bottom') return Infinity;
      // A prompt stands rather beside the tools than where it could not open.
      const opened = { ...openedPrompt, ...pointOf(at, { ...wish, bar: openedPrompt }) };
      return way + (at.of === 'tools' ? 1 : 0) + (side === 'bottom' && isOverOwn(opened, wish) ? 1.1 : 0);
    }
    const hidden = others.reduce((sum, other) => sum + (other.weight ?? 1) * coveredShare(other, place), 0);
    if (isOverOwn(place, wish)) {
      return at.of === 'stage' ? 1_000 + hidden + coveredShare(withItsParts(card), place) + way : Infinity;
    }
    const isElsewhere = opensAt && coveredShare(opensAt, place) < 0.99;
    const isPressed = opensAt && isLine(opensAt) && !isElsewhere;
    const isFar = !isPressed && !overlaps(card, place, mostDistance);
    const loose = at.of === 'card' ? Math.abs(at.distance - barDistance) / 150 : 1;
    return 3 * hidden + way + loose + (isElsewhere ? 10 : 0) + (isFar ? 100 + 10 * way : 0);
  };
  const places = isLine(bar) ? placesAtCard : placesWhenOpened;
  // Other cards only add to it, and there may be thousands: so the best places come first, and most need no look at them.
  const leastCosts = places.map((at) => costOf(at, []));
  let best: Standing | undefined;
  let [bestIndex, cost] = [0, Infinity];
  for (const index of [...places.keys()].sort((one, other) => leastCosts[one]! - leastCosts[other]!)) {
    if (leastCosts[index]! > cost) break;
    const next = costOf(places[index]!, wish.others ?? []);
    if (next < cost || (next === cost && index < bestIndex)) [best, bestIndex, cost] = [places[index], index, next];
  }
  return best && { ...pointOf(best, wish), at: best };
}

/**
 * The button of the tools lies in a corner of the picture that is large enough. Others lie right beside their card, and only
 * where that has no room in a corner of it. A small text has none that would leave its words and handles free: there the button
 * lies where it covers least of others.
 */
function foldedPlace(name: BarName, wish: BarPlace): Rectangle {
  const { card, stage, tools, others = [] } = wish;
  const { width, height } = foldedBar;
  const isRoomy = card.width >= 3 * width && card.height >= 2 * height;
  const inset = isRoomy && card.height >= 3 * height ? foldedInset : 0;
  const [right, bottom] = [card.x + card.width, card.y + card.height];
  const inside = {
    x: right - width - (isRoomy ? handlesWidth / 2 : 0),
    y: name === 'tools' ? card.y + inset : bottom - height - inset,
  };
  if (!isInView(wish)) return { ...foldedBar, x: -width, y: inside.y };
  // Around a picture one writes, or takes the next card.
  if (name === 'tools' && inset > 0) return { ...foldedBar, ...within(stage, inside, foldedBar) };
  const [below, above] = [bottom + foldedInset, card.y - titleHeight - height];
  const beside = [
    { x: right + handlesWidth, y: inside.y },
    { x: inside.x, y: below },
    { x: inside.x, y: above },
    { x: card.x - handlesWidth - width, y: inside.y },
    ...[below, above].flatMap((y) => [card.x, right].map((x) => ({ x, y }))),
  ]
    .map((place) => ({ ...foldedBar, ...place }))
    .filter((place) => {
      const { x, y } = within(stage, place, foldedBar);
      return x === place.x && y === place.y && !(tools && overlaps(tools, place));
    });
  // A title often lies on a picture, which is no neighbour then.
  const neighbours = others.filter((other) => coveredShare(card, other) < 0.99);
  const free = beside.find((place) => !neighbours.some((other) => overlaps(other, place)));
  if (free || isRoomy || name === 'tools') return free ?? { ...foldedBar, ...within(stage, inside, foldedBar) };
  const hides = (place: Rectangle) =>
    neighbours.reduce(
      (sum, other) => sum + coveredShare(place, other),
      hidesMiddle(place, { others: neighbours }) ? 9 : 0,
    );
  const least = beside.toSorted((one, other) => hides(one) - hides(other))[0];
  return least ?? { ...foldedBar, ...within(stage, inside, foldedBar) };
}

function pointOf({ of, side, distance, share }: Standing, { card, bar, stage, tools }: BarPlace): Point {
  if (of === 'stage') return atLowerEdge(share, { bar, stage, tools });
  const one = (of === 'tools' && tools) || card;
  const [title, grips] = one === card ? [titleHeight, barDistance] : [0, 0];
  const x = one.x + share * (one.width - bar.width);
  const y = one.y + share * (one.height - bar.height);
  const place = {
    top: { x, y: one.y - title - distance - bar.height },
    bottom: { x, y: one.y + one.height + distance },
    right: { x: one.x + one.width + grips + distance, y },
    left: { x: one.x - grips - distance - bar.width, y },
  }[side];
  return within(stage, place, bar);
}

/** The nearest place that is clear of the bars of the canvas itself. */
function within(stage: Size, { x, y }: Point, bar: Size): Point {
  return {
    x: between(x, margins.side, stage.width - margins.side - bar.width),
    y: between(y, margins.top, stage.height - margins.bottom - bar.height),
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
