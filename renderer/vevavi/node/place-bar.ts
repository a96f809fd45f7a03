import type { Point, Rectangle, Size } from '../../../shared/contracts/foundation.js';
import { coveredShare, overlaps } from '../rules/rectangles.js';

const barDistance = 16;
/** Tried one after the other. The least is clear of the grips at the corners, and the others still are at the card. */
const distances = [barDistance, 4, 36, 56];
/** Opened or where no place covers nothing else, a bar may stand this far from its card. */
const fartherDistances = [96, 136];
const mostDistance = 150;
/** Hidden under a bar, this much of another card is not missed. */
const rim = 3;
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
}

const shares = Array.from({ length: 33 }, (_, step) => step / 32);
const standings = (['bottom', 'top', 'right', 'left'] as const).flatMap((side) =>
  shares.flatMap((share): Standing[] => [
    ...[...distances, ...fartherDistances].map((distance) => ({ of: 'card' as const, side, distance, share })),
    { of: 'tools', side, distance: margins.side, share },
    ...(side === 'bottom' ? [{ of: 'stage' as const, side, distance: 0, share }] : []),
  ]),
);

type BarName = 'prompt' | 'tools';
export type BarSizes = Partial<Record<BarName, Size>>;
export type PlacedBars = Partial<Record<BarName, Rectangle & { at: Standing }>>;

/** Tools, and a prompt until it is pressed. */
const isLine = ({ height }: Size) => height <= 40;
const openedPrompt: Size = { width: 432, height: 144 };

/**
 * Places the bars of a card clear of each other. They stay, whatever comes beside them, until the card or the view has gone
 * elsewhere, and a prompt opens where its line was pressed.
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
    const isTaken = since === 'still' && kept && tools && overlaps(kept, tools);
    const stays = kept && since !== 'moved' && isLine(before) === isLine(bar) && !isTaken;
    const opensAt = before && { ...before, ...pointOf(before.at, { ...wish, bar: before }) };
    placed[name] = stays ? kept : { ...bar, ...placeBar({ ...wish, opensAt }) };
  }
  return placed;
}

/**
 * Puts a bar where it covers no other card: at its own, as near as it can to the middle of the usual side, else beside the tools
 * or at the lower edge of the stage. What somebody has opened rather covers a part of others than stand far from its card.
 */
export function placeBar(wish: BarPlace): Point & { at: Standing } {
  const { card, bar, stage, side, tools, others = [], opensAt } = wish;
  const usual: Standing = { of: 'card', side, distance: barDistance, share: 0.5 };
  // A bar that is wider than its card would look in from the side where the card has gone.
  if (!overlaps(card, { x: 0, y: 0, ...stage })) return { x: -bar.width, y: pointOf(usual, wish).y, at: usual };

  const own: Rectangle = {
    x: card.x - handlesWidth,
    y: card.y - titleHeight,
    width: card.width + 2 * handlesWidth,
    height: card.height + titleHeight,
  };
  const isOverOwn = (place: Rectangle) => overlaps(own, place) || (tools && overlaps(tools, place, margins.side - 1));
  const middles = {
    card: pointOf(usual, wish),
    tools: pointOf({ ...usual, of: 'tools', side: 'top' }, wish),
    stage: pointOf({ ...usual, of: 'stage' }, wish),
  };
  const hiddenBy = (place: Rectangle) =>
    others.reduce((sum, other) => sum + (other.weight ?? 1) * coveredShare(other, place), 0);
  const costOf = (at: Standing): number => {
    if (at.of === 'tools' && !tools) return Infinity;
    const place = { ...bar, ...pointOf(at, wish) };
    const way = Math.hypot(place.x - middles[at.of].x, place.y - middles[at.of].y) / 1_000;
    if (isOverOwn(place))
      return at.of === 'stage' ? 1_000 + hiddenBy(place) + coveredShare(own, place) + way : Infinity;
    if (!isLine(bar)) {
      const isElsewhere = opensAt && coveredShare(opensAt, place) < 0.99;
      const isFar = !overlaps(card, place, mostDistance);
      const loose = at.of === 'card' ? Math.abs(at.distance - barDistance) / 150 : 1;
      return hiddenBy(place) + way + loose + (isElsewhere ? 10 : 0) + (isFar ? 100 + 10 * way : 0);
    }
    if (others.some((other) => overlaps(other, place, -rim))) {
      return at.of === 'stage' ? 100 + hiddenBy(place) + way / 100 : Infinity;
    }
    if (at.of !== 'card') return way + (at.of === 'tools' ? 1 : 2);
    if (fartherDistances.includes(at.distance)) return way + 3;
    // A prompt that could not open here stands rather beside the tools.
    const opened = { ...openedPrompt, ...pointOf(at, { ...wish, bar: openedPrompt }) };
    return way + (side === 'bottom' && isOverOwn(opened) ? 1.1 : 0);
  };
  const costs = standings.map(costOf);
  const at = standings[costs.indexOf(Math.min(...costs))]!;
  return { ...pointOf(at, wish), at };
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
