import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { areEven, roomForNames } from './even-lines.js';
import { RectangleGrid } from './rectangle-grid.js';
import { boundsOf, overlapOf } from './rectangles.js';
import { placementGap } from './vevavi-fragment-placement.js';
import { layoutAxes, type VevaviCard } from './vevavi-layout-coordinates.js';
import { graphComponents } from './vevavi-layout-layers.js';

type InLine = (cards: readonly VevaviCard[]) => readonly VevaviCard[];

/**
 * Puts cards in line so that none leaves the row or column in which it stood exactly, for one that was laid on it:
 * that one gets the nearest free place beside or below another.
 */
export function withNewcomersApart(cards: readonly VevaviCard[], inLine: InLine): readonly VevaviCard[] {
  const placed = inLine(cards);
  const lines = exactLines(cards);
  const usual = brokenOf(lines, placed);
  if (usual === 0) return placed;
  const links = lines.map(({ ids: [source, target] }) => ({ source, target }));
  const company = new Map(
    graphComponents(
      cards.map(({ nodeId }) => nodeId),
      links,
    ).flatMap((ids) => ids.map((id) => [id, ids.length] as const)),
  );
  const isLaidOn = (card: VevaviCard, other: VevaviCard) =>
    company.get(card.nodeId)! < company.get(other.nodeId)! && overlapOf(card, other) > 0;
  const newcomers = cards.filter((card) => cards.some((other) => isLaidOn(card, other)));
  if (newcomers.length === 0) return placed;
  const apart = [...inLine(cards.filter((card) => !newcomers.includes(card)))];
  for (const card of newcomers) apart.push({ ...card, ...nearestInLine(card, apart) });
  const places = new Map(apart.map((card) => [card.nodeId, card]));
  const even = inLine(cards.map(({ nodeId }) => places.get(nodeId)!));
  return brokenOf(lines, even) < usual ? even : placed;
}

interface ExactLine {
  along: 'x' | 'y';
  ids: [string, string];
}

/** The neighbours that stand exactly beside or beneath one another. */
function exactLines(cards: readonly VevaviCard[]): ExactLine[] {
  return Object.values(layoutAxes).flatMap(({ along, across, length }) =>
    cards.flatMap((card) => {
      const [next] = cards
        .filter((other) => areEven(card[across], other[across]) && other[along] >= card[along] + card[length])
        .sort((one, other) => one[along] - other[along]);
      const isNear = next && next[along] - card[along] - card[length] <= Math.min(card[length], next[length]);
      return isNear ? [{ along: across, ids: [card.nodeId, next.nodeId] as [string, string] }] : [];
    }),
  );
}

function brokenOf(lines: readonly ExactLine[], placed: readonly VevaviCard[]): number {
  const places = new Map(placed.map((card) => [card.nodeId, card]));
  return lines.filter(({ along, ids: [one, other] }) => !areEven(places.get(one)![along], places.get(other)![along]))
    .length;
}

function nearestInLine(card: VevaviCard, others: readonly VevaviCard[]) {
  const occupied = new RectangleGrid(others, placementGap);
  const block = boundsOf(others);
  const wayTo = ({ x, y }: Pick<Rectangle, 'x' | 'y'>) => Math.hypot(x - card.x, y - card.y);
  const [nearest] = others
    .flatMap(({ x, y, width, height }) => [
      { x: x + width + placementGap, y },
      { x, y: y + height + roomForNames },
    ])
    .filter((place) => occupied.numbersAt({ ...card, ...place }).length === 0)
    .sort((one, other) => wayTo(one) - wayTo(other));
  return nearest ?? { x: block.x, y: block.y + block.height + roomForNames };
}
