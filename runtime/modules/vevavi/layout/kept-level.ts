import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import { differenceOf, neighboursOf } from './level-neighbours.js';
import { areEven, mostShared } from './usual-gap.js';
import { placementGap } from './vevavi-fragment-placement.js';
import { type LayoutAxes, layoutAxes, type VevaviCard } from './vevavi-layout-coordinates.js';
import { graphComponents } from './vevavi-layout-layers.js';

/** What stands in groups, by the ids of these, with places towards their corners. */
export type GroupContents = ReadonlyMap<string, readonly Rectangle[]>;

interface Part extends Rectangle {
  nodeId: string;
}

/**
 * Groups are laid out as blocks, but people see the cards in them. Where these stand exactly in line with what is in other
 * groups or beside them, all of it goes the same way on that axis, unless it would come to lie on something.
 */
export function keptLevel<Card extends VevaviCard>(
  before: readonly VevaviCard[],
  after: readonly Card[],
  contents: GroupContents,
): readonly Card[] {
  if (contents.size === 0) return after;
  const earlier = new Map(before.map((card) => [card.nodeId, card]));
  const parts = before.flatMap(({ nodeId, ...card }): Part[] =>
    (contents.get(nodeId) ?? [{ ...card, x: 0, y: 0 }]).map((part) => ({
      ...part,
      nodeId,
      x: card.x + part.x,
      y: card.y + part.y,
    })),
  );
  let placed = after;
  for (const axes of Object.values(layoutAxes)) {
    for (const together of levelTogether(parts, axes, contents)) {
      const ids = new Set(together);
      const wayOf = (card: Card) => card[axes.along] - earlier.get(card.nodeId)![axes.along];
      const ways = placed.filter(({ nodeId }) => ids.has(nodeId)).map(wayOf);
      const usual = mostShared(ways).values;
      const inTurn = [usual, ways].flatMap((some) => some.toSorted((one, other) => Math.abs(one) - Math.abs(other)));
      const coverings = coveringsOf(placed);
      const goingBy = (way: number) =>
        placed.map((card) =>
          ids.has(card.nodeId) ? { ...card, [axes.along]: earlier.get(card.nodeId)![axes.along] + way } : card,
        );
      const level = [...new Set(inTurn)].map(goingBy).find((cards) => coveringsOf(cards) <= coverings);
      placed = level ?? placed;
    }
  }
  return placed;
}

/** The cards and groups of which something is exactly level, if the cards in a group are among that. */
function levelTogether(parts: readonly Part[], axes: LayoutAxes, contents: GroupContents): string[][] {
  const links = neighboursOf(parts, axes)
    .filter((pair) => areEven(differenceOf(pair, axes), 0))
    .map(([one, other]) => ({ source: one.nodeId, target: other.nodeId }))
    .filter(({ source, target }) => source !== target);
  const linked = [...new Set(links.flatMap(({ source, target }) => [source, target]))];
  return graphComponents(linked, links).filter((ids) => ids.some((id) => contents.has(id)));
}

/** How often cards lie on one another or close by. */
function coveringsOf(cards: readonly Rectangle[]): number {
  const grid = new RectangleGrid(cards, placementGap / 2);
  return cards.reduce((sum, card) => sum + grid.numbersAt(card).length, 0);
}
