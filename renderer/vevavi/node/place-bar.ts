import type { Point, Rectangle, Size } from '../../../shared/contracts/foundation.js';
import { openedPrompt } from '../../../shared/vevavi/room-in-sight.js';
import { coveredShare, isInside, overlaps } from '../rules/rectangles.js';

const barDistance = 16;
/** Tried one after the other. The least is clear of the grips at the corners, and the others still are at the card. */
const distances = [barDistance, 4, 36, 56];
/** How much of another card may lie under it before anybody minds. */
const edgeNoticed = 3;
/** What it costs to open on the edge of another card. */
const onEdgeOfCard = 2.5;
/** What it costs to lie where somebody aims who clicks another card next. */
const onMiddleOfCard = 2;
/** What it costs to hide the very card, or to lie under the map. */
const onOwnCard = 1_000;
/** How much better another place has to be for what stands open at a card that was moved. */
const worthMoving = 1;
/** Otherwise it leaves its place only where it hides most of what is in sight of the card. */
const worthLeaving = 1.5 * onOwnCard;
/** How many times as many pictures a prompt may hide at the side where it was pressed. */
const mostPictures = 1.5;
/** How much of a picture seems to be no more than its edge. */
const mostEdge = 0.3;
/** What nobody has called still belongs to its card here, beside its tools if those do. */
const mostDistances = { card: 60, tools: 110, button: 26 };
/** A bar that is closer than this to another card seems to belong to that one. */
const leastToOthers = 8;
/** A bar without room at its card is a button near it. */
export const foldedBar: Size = { width: 28, height: 28 };
/** Where that has no room either, a smaller one lies on the edge of its card. */
const smallButton: Size = { width: 20, height: 20 };
/** What is narrower has only its button to show. */
const leastLine = 60;
/** How far the button lies from its card. The least is clear of the grips at the corners, and the most of the handles. */
const foldedDistances = [8, 5, 16];
/** Among cards close together it lies on the side of its own, and no farther over that than it has to. */
const distancesOnCard = [0, -4, -8, -12, -16, -20, -24, -28];
/** The gap to the next row is rarely as high as the button, and the lower edge of a card has no words. */
const distancesOnEdge = [0, -2, -4, -5, -7, -10];
/** Cards and bars lie between pixels. */
const pixel = 1;
/** What the handles of its lines take at the sides of a card. */
const handlesWidth = 24;
/** The handle itself, from the side of the card, and the grips at the corners. */
const handle = { width: 16, height: 28 };
const gripWidth = 4;
/** How far from the edge of a card its words begin when it is seen from afar. */
const emptyEdge = 5;
/** The height of the title over a card. */
export const titleHeight = 17;
/** Narrower, its settings would not stand in one line. */
const leastPrompt = 380;
/** Around the bars of the canvas itself. */
export const barMargins = { top: 64, bottom: 72, side: 8 };
/** The controls of the view, in the lower left corner, with the room around them. */
const viewControls = { width: 270, bottom: 16 };

export interface BarSize extends Size {
  /** The user has called for it, and it may lie over other cards. Whatever else shows at a card covers none. */
  isOpened?: boolean;
  /** Says how an order stands, in place of the prompt with which it was given. */
  isOfOrder?: boolean;
}

export interface BarPlace {
  /** Where the card lies on the screen. All of these are places and sizes there. */
  card: Rectangle;
  bar: Size;
  stage: Size;
  side: 'top' | 'bottom';
  /** Where its tools stand. */
  tools?: Rectangle;
  /** The other cards in view: the next click may be for any of them. Those with more weight are covered last. */
  others?: readonly (Rectangle & { weight?: number; isPicture?: boolean })[];
  /** The map of the canvas, while it is open: it lies over bars. */
  map?: Rectangle;
}

/** A place that means the same for any size of the card and the bar. */
interface Standing {
  of: 'card' | 'tools';
  side: 'top' | 'bottom' | 'right' | 'left';
  distance: number;
  /** How far along that side: 0.5 where their middles are level, and about 0 and 1 where they begin or end at one line. */
  share: number;
}

/** Where an open bar stands at its card. */
interface OpenStanding {
  side: Standing['side'];
  /** How far along that side: 0.5 where their middles are level, and 0 and 1 where only a quarter of the card is beside it. */
  share: number;
  /** How high the bar was when it came: beside its card its upper edge stays, whatever is written in it. */
  height: number;
}

/** How far a bar can go along a side that is nearly as long as itself. */
const leastSpread = 120;
/** The later ones come first: where both are as good, a long bar rather begins with its card than ends with it. */
const shares = Array.from({ length: 33 }, (_, step) => 1 - step / 32);
/** Where a bar has no other room, it reaches far beyond its card. */
const sharesBeyond = shares.slice(0, -1).flatMap((share) => [-share, 1 + share]);
const sides = ['bottom', 'top', 'right', 'left'] as const;
const along = (of: Standing['of'], side: Standing['side'], distance: number, by = shares) =>
  by.map((share): Standing => ({ of, side, distance, share }));
const placesAtCard = sides.flatMap((side) => [
  ...distances.flatMap((distance) => along('card', side, distance)),
  ...along('tools', side, barMargins.side),
]);
const placesBeyond = (['bottom', 'top'] as const).flatMap((side) =>
  distances.flatMap((distance) => along('card', side, distance, sharesBeyond)),
);
const placesOfButton = sides.flatMap((side) => foldedDistances.flatMap((distance) => along('card', side, distance)));
const placesOnCard = [
  ...(['right', 'left'] as const).flatMap((side) =>
    distancesOnCard.flatMap((distance) => along('card', side, distance)),
  ),
  ...distancesOnEdge.flatMap((distance) => along('card', 'bottom', distance)),
];

export type BarName = 'prompt' | 'tools';
export type BarSizes = Partial<Record<BarName, BarSize>>;
export interface PlacedBar extends Rectangle {
  /** While it is not open. */
  at?: Standing;
  /** Whether only its button shows. */
  isFolded?: boolean;
  /** The question about an order that was given with an open one comes back there, and so does the prompt after that. */
  openedAt?: OpenStanding;
  /** Open at a card that is out of sight, it waits at the edge of the stage where that has gone. */
  isWaiting?: boolean;
}
/** What has become of the card and the view since bars were placed: the view may move, or rest elsewhere. */
type Since = 'still' | 'moving' | 'rests' | 'moved';
export type PlacedBars = Partial<Record<BarName, PlacedBar>>;

/**
 * Places the bars of a card clear of each other. They stay until something else comes there, and go along with their card as
 * long as they have room. For what the user has opened, the others make room.
 */
export function placeBars(
  scene: Pick<BarPlace, 'card' | 'stage' | 'others' | 'map'>,
  sizes: BarSizes,
  /** Where they stood last. */
  { stood, since }: { stood: PlacedBars; since: Since },
): PlacedBars {
  const { others = [] } = scene;
  const place = (name: BarName, around: Pick<BarPlace, 'others' | 'tools'>) => {
    const [bar, before] = [sizes[name], stood[name]];
    if (!bar) return undefined;
    const wish: BarPlace = { ...scene, ...around, bar, side: name === 'tools' ? 'top' : 'bottom' };
    const isInView = overlaps(scene.card, { x: 0, y: 0, ...scene.stage });
    if (bar.isOpened && before?.openedAt && !isInView) return { ...standOpen(before.openedAt, wish), isWaiting: true };
    if (bar.isOpened && isInView) return placeOpened(wish, { before, since });
    const kept = before && goneAlong(before, wish);
    if (!isInView) return outOfSight(kept ?? standAt(usualPlace(wish.side), bar, wish));
    return kept && since === 'moving' ? kept : placeUncalled(wish, { kept, since });
  };
  if (sizes.prompt?.isOpened) {
    const opened = place('prompt', { others })!;
    const tools = place('tools', { others: [...others, opened] });
    return { ...(tools && { tools }), prompt: opened };
  }
  const tools = place('tools', { others });
  const line = place('prompt', { others, tools });
  const openedAt = sizes.prompt?.isOfOrder && stood.prompt?.openedAt;
  return { ...(tools && { tools }), ...(line && { prompt: { ...line, ...(openedAt && { openedAt }) } }) };
}

/** A bar that is wider than its card would look in from the side where the card has gone. */
const outOfSight = (place: PlacedBar): PlacedBar => ({ ...place, x: -place.width });

/** A bar of this size at that place. */
const standAt = (at: Standing, bar: BarSize, wish: BarPlace): PlacedBar => ({
  ...bar,
  ...pointOf(at, { ...wish, bar }),
  at,
});

/** The bar where it stood at its card, which may have moved. One that was open comes anew. */
const goneAlong = ({ at, isFolded, width, height }: PlacedBar, wish: BarPlace): PlacedBar | undefined => {
  if (!at) return undefined;
  return isFolded ? asButton(at, { width, height }, wish) : standAt(at, wish.bar, wish);
};

const asButton = (at: Standing, button: Size, wish: BarPlace): PlacedBar => ({
  ...standAt(at, button, wish),
  isFolded: true,
});

const standOpen = (openedAt: OpenStanding, wish: BarPlace): PlacedBar => ({
  ...wish.bar,
  ...openPointOf(openedAt, wish),
  openedAt,
});

/** The side of the card where somebody sees the bar. Buttons are at the corners, and may lie on the edge. */
function sideOf(bar: Rectangle, card: Rectangle): OpenStanding['side'] {
  const [x, y] = [bar.x + bar.width / 2, bar.y + bar.height / 2];
  if (y > card.y + card.height) return 'bottom';
  if (y < card.y) return 'top';
  return x > card.x + card.width / 2 ? 'right' : 'left';
}

/**
 * An open bar goes along at its side of the card while the view moves, and is pushed along the edges of the stage. Only at rest
 * it may take a better place.
 */
function placeOpened(wish: BarPlace, { before, since }: { before?: PlacedBar; since: Since }): PlacedBar {
  const last = before?.openedAt;
  if (last && since === 'moving') return standOpen(last, wish);
  const best = bestWhenOpened(wish);
  const worth = since === 'moved' ? worthMoving : worthLeaving;
  if (last) return standOpen(costOfOpened(last, wish) < best.cost + worth ? last : best.at, wish);
  // A pressed line is expected to grow where it is.
  const grown = before && since === 'still' ? bestWhenOpened(wish, [sideOf(before, wish.card)]) : best;
  const mayGrow =
    grown.cost < onOwnCard && picturesUnder(grown.at, wish) <= mostPictures * picturesUnder(best.at, wish);
  return standOpen(mayGrow ? grown.at : best.at, wish);
}

/** How many pictures are hidden there by more than an edge. */
function picturesUnder(at: OpenStanding, wish: BarPlace): number {
  const place = standOpen(at, wish);
  const isHidden = (one: Rectangle) => hidesMiddle(place, one) || coveredShare(one, place) > mostEdge;
  return (wish.others ?? []).filter((other) => other.isPicture && isHidden(other)).length;
}

const hidesMiddle = (place: Rectangle, { x, y, width, height }: Rectangle) =>
  isInside(place, { x: x + width / 2, y: y + height / 2 });

/**
 * What nobody has called covers neither cards nor names, and stands where one sees to which card it belongs. Without such room
 * it is a button at its card.
 */
function placeUncalled(wish: BarPlace, { kept, since }: { kept?: PlacedBar; since: Since }): PlacedBar {
  const { bar, card, others = [] } = wish;
  const isLine = bar.width >= leastLine;
  const mayStay = kept && !kept.isFolded && isLine && isClear(kept, wish);
  if (mayStay && (since === 'still' || isNearestToOwn(kept, wish))) return kept;
  const atCard = isLine && (cheapest(placesAtCard, wish, costOfLine) ?? cheapest(placesBeyond, wish, costOfLine));
  if (atCard) return standAt(atCard, bar, wish);

  // A label often lies on a picture, which is no neighbour then. Of the edge of a group, a button takes little.
  const neighbours = others.filter((other) => other.weight !== 0 && coveredShare(card, other) < 0.99);
  const folded: BarPlace = { ...wish, bar: foldedBar, others: neighbours };
  if (kept?.isFolded && isClear(kept, folded)) return kept;
  const button = cheapest(placesOfButton, folded, costOfButton);
  if (button) return asButton(button, foldedBar, wish);
  const onCard = cheapest(placesOnCard, { ...folded, bar: smallButton }, costOnCard);
  return asButton(onCard ?? usualPlace(wish.side), smallButton, wish);
}

const isClear = (place: Rectangle, wish: BarPlace) =>
  !isOverOwn(place, wish) &&
  !isUnder(wish.map, place) &&
  !(wish.others ?? []).some((other) => overlaps(other, place, -pixel));

/** Close to another card, or with its middle nearer to that, it would seem to be for that one. */
function isNearestToOwn(place: Rectangle, { card, others = [] }: BarPlace): boolean {
  const middle = { x: place.x + place.width / 2, y: place.y + place.height / 2, width: 0, height: 0 };
  const way = distanceOf(middle, withTitle(card));
  return others.every(
    (other) => other.weight === 0 || (!overlaps(other, place, leastToOthers) && distanceOf(middle, other) > way),
  );
}

const isUnder = (map: Rectangle | undefined, place: Rectangle) => map !== undefined && overlaps(map, place);

function isOverOwn(place: Rectangle, { card, tools }: BarPlace): boolean {
  const parts = place.width > foldedBar.width ? [withItsParts(card)] : partsOf(card);
  return parts.some((part) => overlaps(part, place)) || Boolean(tools && overlaps(tools, place, barMargins.side - 1));
}

/** A card with its title and handles. */
const withItsParts = ({ x, y, width, height }: Rectangle): Rectangle => ({
  x: x - handlesWidth,
  y: y - titleHeight,
  width: width + 2 * handlesWidth,
  height: height + titleHeight + gripWidth,
});

const withTitle = ({ y, height, ...card }: Rectangle): Rectangle => ({
  ...card,
  y: y - titleHeight,
  height: height + titleHeight,
});

/** Title and handles one by one: a button has room beside a handle. */
const partsOf = ({ x, y, width, height }: Rectangle): Rectangle[] => [
  { x: x - gripWidth, y: y - titleHeight, width: width + 2 * gripWidth, height: height + titleHeight + gripWidth },
  {
    x: x - handle.width,
    y: y + (height - handle.height) / 2,
    width: width + 2 * handle.width,
    height: handle.height,
  },
];

/**
 * What somebody has opened stands at its card: below it, or else above or beside it, where it lies on no other. Without such a
 * side it covers as little of others as it can.
 */
export function placeBar(wish: BarPlace): Point & { cost: number } {
  const { at, cost } = bestWhenOpened(wish);
  return { ...openPointOf(at, wish), cost };
}

function bestWhenOpened(
  wish: BarPlace,
  among: readonly Standing['side'][] = sides,
): { at: OpenStanding; cost: number } {
  const { card, bar } = wish;
  const places = among.flatMap((side) => shares.map((share) => ({ side, share, height: bar.height })));
  const best = cheapest(places, wish, costOfOpened)!;
  // From then on it goes along with the card, whatever the edges of the stage had to do with its place.
  const { x, y } = withinEdges(best, wish);
  const isBeside = best.side === 'right' || best.side === 'left';
  const share = isBeside ? shareOf(y, card.y, card.height, bar.height) : shareOf(x, card.x, card.width, bar.width);
  return { at: { ...best, share }, cost: costOfOpened(best, wish) };
}

function openPointOf(at: OpenStanding, wish: BarPlace): Point {
  const { x, y } = withinEdges(at, wish);
  // Pushed into the corner where the controls of the view are, it goes round them and does not leap over them.
  const aside = Math.max(0, Math.min(viewControls.width - x, y - within(wish.stage, { x, y }, wish.bar).y));
  return { x: x + aside, y: y - aside };
}

function withinEdges({ side, share, height }: OpenStanding, { card, bar, stage }: BarPlace): Point {
  const x = atShare(share, card.x, card.width, bar.width);
  const y = atShare(share, card.y, card.height, height);
  const point = {
    bottom: { x, y: card.y + card.height + barDistance },
    top: { x, y: card.y - titleHeight - barDistance - bar.height },
    right: { x: card.x + card.width + 2 * barDistance, y },
    left: { x: card.x - 2 * barDistance - bar.width, y },
  }[side];
  const hasRoomBesideControls = stage.width - barMargins.side - bar.width >= viewControls.width;
  return within(stage, point, bar, hasRoomBesideControls ? viewControls.bottom : barMargins.bottom);
}

const atShare = (share: number, start: number, length: number, size: number) =>
  start + length * (0.75 - share / 2) - share * size;
const shareOf = (at: number, start: number, length: number, size: number) =>
  (start + 0.75 * length - at) / (length / 2 + size);

function cheapest<At>(
  places: readonly At[],
  wish: BarPlace,
  costOf: (at: At, wish: BarPlace) => number,
): At | undefined {
  // Other cards only add to it, and there may be thousands: so the best places come first, and most need no look at them.
  const alone = { ...wish, others: [] };
  const leastCosts = places.map((at) => costOf(at, alone));
  let best: At | undefined;
  let [bestIndex, cost] = [0, Infinity];
  for (const index of [...places.keys()].sort((one, other) => leastCosts[one]! - leastCosts[other]!)) {
    if (leastCosts[index]! > cost || leastCosts[index] === Infinity) break;
    const next = costOf(places[index]!, wish);
    if (next < cost || (next === cost && index < bestIndex)) [best, bestIndex, cost] = [places[index], index, next];
  }
  return best;
}

const usualPlace = (side: BarPlace['side']): Standing => ({ of: 'card', side, distance: barDistance, share: 0.5 });

/** The way from the middle of the usual side of what the bar stands at, in thousands of pixels. */
function wayTo(at: Standing, wish: BarPlace): number {
  const side = at.of === 'tools' ? 'top' : wish.side;
  return distanceBetween(pointOf(at, wish), pointOf({ ...usualPlace(side), of: at.of }, wish)) / 1_000;
}

const distanceBetween = (one: Point, other: Point) => Math.hypot(one.x - other.x, one.y - other.y);

function costOfLine(at: Standing, wish: BarPlace): number {
  const { card, bar, side, tools } = wish;
  // Below a picture one writes what it shows.
  if ((at.of === 'tools' && !tools) || (side === 'top' && at.side === 'bottom')) return Infinity;
  const place = { ...bar, ...pointOf(at, wish) };
  const isFar = !overlaps(card, place, mostDistances[at.of === 'tools' ? 'tools' : 'card']);
  if (isFar || !isClear(place, wish) || !isNearestToOwn(place, wish)) return Infinity;
  // At the edge of the stage, a bar without room beside its card would come below or above it.
  const isBeside = at.side === 'left' || at.side === 'right';
  if (isBeside && at.of === 'card' && overlaps(card, { ...place, y: card.y })) return Infinity;
  // A prompt stands rather beside the tools than where it could not open.
  const opened = { ...openedPrompt, ...pointOf(at, { ...wish, bar: openedPrompt }) };
  return wayTo(at, wish) + (at.of === 'tools' ? 1 : 0) + (side === 'bottom' && isOverOwn(opened, wish) ? 1.1 : 0);
}

function costOfOpened(at: OpenStanding, wish: BarPlace): number {
  const { card, bar, map, stage, others = [] } = wish;
  const place = { ...bar, ...openPointOf(at, wish) };
  const hidden = coveredShare(card, place) / (coveredShare(card, { x: 0, y: 0, ...stage }) || 1);
  const onOwn = overlaps(withItsParts(card), place) ? onOwnCard * (1 + hidden) : 0;
  const underMap = isUnder(map, place) ? 2 * onOwnCard : 0;
  // Far along one side it seems less to be at its card than in the middle of another.
  return onOwn + underMap + hiddenBy(place, others) + sides.indexOf(at.side) / 2 + 8 * (at.share - 0.5) ** 2;
}

/** How much it looks as if something lay on other cards. Already an edge does, and many small ones count as one large one. */
function hiddenBy(place: Rectangle, others: NonNullable<BarPlace['others']>): number {
  let [edge, middles, parts] = [0, 0, 0];
  for (const other of others) {
    const { weight = 1 } = other;
    if (!weight || !overlaps(other, place, -edgeNoticed)) continue;
    edge = Math.max(edge, weight * onEdgeOfCard);
    if (hidesMiddle(place, other)) middles += weight * onMiddleOfCard;
    parts += weight * Math.sqrt(coveredShare(other, place) * coveredShare(place, other));
  }
  return edge + middles + 4 * parts;
}

/** Between their nearest edges. */
function distanceOf(one: Rectangle, other: Rectangle): number {
  const x = Math.max(one.x - other.x - other.width, other.x - one.x - one.width, 0);
  const y = Math.max(one.y - other.y - other.height, other.y - one.y - one.height, 0);
  return Math.hypot(x, y);
}

function costOfButton(at: Standing, wish: BarPlace): number {
  const button = { ...foldedBar, ...pointOf(at, wish) };
  const isAtCard = overlaps(wish.card, button, mostDistances.button);
  return isAtCard && isClear(button, wish) ? wayFromCorner(button, wish) : Infinity;
}

/**
 * Where no place is free, a button rather lies on its own card than on others, unless it would hide much of that, and there
 * rather on the empty edge than on words or what one takes hold of.
 */
function costOnCard(at: Standing, wish: BarPlace): number {
  const { card, bar, tools, map, others = [] } = wish;
  const button = { ...bar, ...pointOf(at, wish) };
  const isHidden = isUnder(map, button) || (tools && overlaps(tools, button));
  const words = wordsOf(card).some((part) => overlaps(part, button)) ? onEdgeOfCard : 0;
  const grips = gripsOf(card).some((grip) => overlaps(grip, button)) ? 1 : 0;
  const upon = others.reduce((sum, other) => sum + coveredShare(button, other), 0);
  const hidden = hiddenBy(button, others) + 2 * upon + 12 * coveredShare(card, button) + words + grips;
  return (isHidden ? 1_000 : 0) + hidden + wayFromCorner(button, wish) / 100;
}

/** The title above a card, and what is written there. */
const wordsOf = ({ x, y, width, height }: Rectangle): Rectangle[] => [
  { x, y: y - titleHeight, width, height: titleHeight },
  { x: x + emptyEdge, y: y + emptyEdge, width: width - 2 * emptyEdge, height: height - 2 * emptyEdge },
];

/** The corners by which a card is resized, and the handles of its lines. */
function gripsOf({ x, y, width, height }: Rectangle): Rectangle[] {
  const handleHeight = Math.min(handle.height, 0.4 * height);
  return [x, x + width].flatMap((side) => [
    ...[y, y + height].map((edge) => ({
      x: side - gripWidth,
      y: edge - gripWidth,
      width: 2 * gripWidth,
      height: 2 * gripWidth,
    })),
    { x: side - handle.width / 2, y: y + (height - handleHeight) / 2, width: 1.5 * handle.width, height: handleHeight },
  ]);
}

/** Tools have their button beside the upper right corner of the card, prompts below the lower one. */
function wayFromCorner(button: Rectangle, { card, side }: BarPlace): number {
  const [right, bottom] = [card.x + card.width, card.y + card.height];
  return distanceBetween(button, side === 'top' ? { x: right, y: card.y } : { x: right - button.width, y: bottom });
}

function pointOf({ of, side, distance, share }: Standing, { card, bar, stage, tools }: BarPlace): Point {
  const one = (of === 'tools' && tools) || card;
  const title = one === card ? titleHeight : 0;
  const grips = one === card && bar.width > foldedBar.width ? barDistance : 0;
  const x = one.x + alongSide(share, one.width - bar.width);
  const y = one.y + alongSide(share, one.height - bar.height);
  const place = {
    top: { x, y: one.y - title - distance - bar.height },
    bottom: { x, y: one.y + one.height + distance },
    right: { x: one.x + one.width + grips + distance, y },
    left: { x: one.x - grips - distance - bar.width, y },
  }[side];
  return within(stage, place, bar);
}

function alongSide(share: number, slack: number): number {
  return slack / 2 + (share - 0.5) * spreadOf(slack);
}

const spreadOf = (slack: number) => Math.max(Math.abs(slack), leastSpread);

/** The nearest place that is clear of the bars of the canvas itself. */
function within(stage: Size, { x, y }: Point, bar: Size, below = barMargins.bottom): Point {
  return {
    x: between(x, barMargins.side, stage.width - barMargins.side - bar.width),
    y: between(y, barMargins.top, stage.height - below - bar.height),
  };
}

/** The widest that a bar may be. */
export const barRoom = (stage: Size) => Math.max(0, stage.width - 2 * barMargins.side);

/** A little narrower, a prompt has room beside the controls of the view. */
export function promptRoom(stage: Size): number {
  const besideControls = stage.width - barMargins.side - viewControls.width;
  return besideControls < leastPrompt ? barRoom(stage) : besideControls;
}

/** The lower limit holds where the two contradict each other. */
const between = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));
