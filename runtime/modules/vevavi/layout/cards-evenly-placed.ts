import { listsByKey } from '../../../../shared/values/lists-by-key.js';
import { differenceOf, neighboursOf, type Pair, pairsOfTwoLines } from './level-neighbours.js';
import { areEven } from './usual-gap.js';
import { placementGap } from './vevavi-fragment-placement.js';
import { type LayoutAxes, layoutAxes, type VevaviCard } from './vevavi-layout-coordinates.js';

/** How much gaps may differ that people see as even. */
const nearlyEven = placementGap / 4;

/**
 * Cards that stand at even distances in their row or column, three or more, and so hold their places on the axis. Where all of
 * them are nearly level with those of another line, they come to agree with it instead.
 */
export function evenlyPlaced<Card extends VevaviCard>(
  cards: readonly Card[],
  level: readonly Pair<Card>[],
  axes: LayoutAxes,
): Set<Card> {
  const { along, across, length } = axes;
  const crossAxes = axes === layoutAxes.horizontal ? layoutAxes.vertical : layoutAxes.horizontal;
  const next = new Map(neighboursOf(cards, crossAxes).filter(([one, other]) => areEven(one[across], other[across])));
  const isBehind = new Set(next.values());
  const runs: Card[][] = [];
  for (const first of cards.filter((card) => !isBehind.has(card))) {
    let [run, usual] = [[first], Number.NaN];
    for (let card = first, other = next.get(first); other; card = other, other = next.get(other)) {
      const gap = other[along] - card[along] - card[length];
      if (!(Math.abs(gap - usual) <= nearlyEven)) {
        [run, usual] = [[card], gap];
        if (gap >= 0) runs.push(run);
      }
      run.push(other);
    }
  }
  const linesWith = listsByKey(
    pairsOfTwoLines(level, axes).flatMap((pairs) => {
      const ofLines = {
        members: new Set(pairs.flat()),
        isExact: pairs.every((pair) => areEven(differenceOf(pair, axes), 0)),
      };
      return [...ofLines.members].map((card) => [card, ofLines] as const);
    }),
  );
  const isShared = (run: readonly Card[]) => {
    const sharing = (linesWith.get(run[0]!) ?? []).filter(({ members }) => run.every((card) => members.has(card)));
    return sharing.length > 0 && !sharing.some(({ isExact }) => isExact);
  };
  return new Set(runs.filter((run) => run.length > 2 && !isShared(run)).flat());
}
