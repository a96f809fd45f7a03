import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { newCardGaps } from '../../../../shared/vevavi/new-card-gaps.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import { boundsOf, grownBy } from './rectangles.js';
import { placementGap } from './vevavi-fragment-placement.js';
import type { VevaviCard } from './vevavi-layout-coordinates.js';
import { graphComponents } from './vevavi-layout-layers.js';

/** Whether a gap is so much wider than the usual one that it was left to keep parts apart. */
export const isClearGap = (gap: number, usual: number) =>
  gap > 2 * Math.max(usual, placementGap / 3) + placementGap / 2;

/** Farther than this, cards stand alone. */
const farthest = 640;

/**
 * The cards in parts that people see as such, as the days of a journey: within each, cards stand closer to one another than
 * to what is around it. Those in a row are expected to stand as close as most do.
 */
export function closeParts(cards: readonly VevaviCard[]): VevaviCard[][] {
  const grid = new RectangleGrid(cards);
  const neighbours = cards.map((card) => neighboursOf(card, cards, grid));
  const nearest = new Map(
    cards.map((card, at) => [
      card.nodeId,
      Math.min(...neighbours[at]!.map(({ gap }) => gap).filter((gap) => gap >= 0)),
    ]),
  );
  const usualAt = (nodeId: string) => {
    const gap = nearest.get(nodeId)!;
    return gap === Infinity ? placementGap : gap;
  };
  const inTurn = cards.map(({ nodeId }) => usualAt(nodeId)).sort((one, other) => one - other);
  const middle = inTurn[Math.floor(inTurn.length / 2)]!;
  const ids = cards.map(({ nodeId }) => nodeId);
  const byId = new Map(cards.map((card) => [card.nodeId, card]));
  const links = neighbours.flatMap((near, at) => {
    const source = ids[at]!;
    const isClose = ({ nodeId, gap }: { nodeId: string; gap: number }) => {
      const expected = areInRow(cards[at]!, byId.get(nodeId)!) ? middle : 0;
      return (
        gap <= newCardGaps.beside || !isClearGap(gap, Math.max(expected, Math.min(usualAt(source), usualAt(nodeId))))
      );
    };
    return near.filter(isClose).map(({ nodeId }) => ({ source, target: nodeId }));
  });
  return graphComponents(ids, links).map((part) => part.map((id) => byId.get(id)!));
}

/** Whether two of about one size stand beside one another. */
function areInRow(one: Rectangle, other: Rectangle): boolean {
  const [shorter, longer] = [Math.min(one.height, other.height), Math.max(one.height, other.height)];
  return 2 * shorter >= longer && Math.abs(one.y - other.y) <= shorter / 2;
}

/** The cards around one, as far as the nearest that does not overlap it makes others look close. */
function neighboursOf(card: VevaviCard, cards: readonly VevaviCard[], grid: RectangleGrid) {
  for (let reach = newCardGaps.beside + 1; ; reach *= 4) {
    const near = grid
      .numbersAt(grownBy(reach, card))
      .map((number) => cards[number]!)
      .filter((other) => other !== card)
      .map((other) => ({ nodeId: other.nodeId, gap: gapBetween(card, other) }));
    const nearest = Math.min(...near.map(({ gap }) => gap).filter((gap) => gap >= 0));
    if (reach >= farthest || isClearGap(reach, nearest)) return near;
  }
}

/** Less than nothing where they overlap. */
function gapBetween(one: Rectangle, other: Rectangle): number {
  const { width, height } = boundsOf([one, other]);
  return Math.max(width - one.width - other.width, height - one.height - other.height);
}
