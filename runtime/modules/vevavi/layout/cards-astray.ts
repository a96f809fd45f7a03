import { differenceOf, type Pair, pairsOfTwoLines } from './level-neighbours.js';
import { areEven } from './usual-gap.js';
import type { LayoutAxes, VevaviCard } from './vevavi-layout-coordinates.js';
import { graphComponents } from './vevavi-layout-layers.js';

type CardPair = Pair<VevaviCard>;

/**
 * The pairs that are to be level although they are farther from it than others, up to half of a card: those of two lines of
 * which most cards stand exactly level, and those of a whole line beside one that agrees with further lines on its places.
 */
export function pairsAstray<Card extends VevaviCard>(pairs: readonly Pair<Card>[], axes: LayoutAxes): Pair<Card>[] {
  const { across, length } = axes;
  const isExact = (pair: CardPair) => areEven(differenceOf(pair, axes), 0);
  const agreeing = graphComponents(
    pairs.flat().map(({ nodeId }) => nodeId),
    pairs.filter(isExact).map(([one, other]) => ({ source: one.nodeId, target: other.nodeId })),
  );
  const timesOfPlace = new Map(agreeing.flatMap((ids) => ids.map((id) => [id, ids.length] as const)));
  const cardsAt = new Map<number, Set<string>>();
  for (const card of pairs.flat()) {
    cardsAt.set(card[across], (cardsAt.get(card[across]) ?? new Set()).add(card.nodeId));
  }
  const isWithin = (pair: CardPair) =>
    2 * Math.abs(differenceOf(pair, axes)) <= Math.max(...pair.map((card) => card[length]));
  /** Whether the cards at this side of the pairs are a whole line, and those at the other side stand as further ones do. */
  const isLoose = (side: 0 | 1, ofLines: readonly CardPair[]) =>
    cardsAt.get(ofLines[0]![side][across])!.size === ofLines.length &&
    ofLines.every((pair) => timesOfPlace.get(pair[side].nodeId) === 1 && timesOfPlace.get(pair[1 - side]!.nodeId)! > 2);
  return pairsOfTwoLines(pairs, axes).flatMap((ofLines) => {
    const within = ofLines.filter(isWithin);
    const areExact = 2 * ofLines.filter(isExact).length >= Math.max(4, ofLines.length);
    const areLoose = ofLines.length > 1 && within.length === ofLines.length;
    return areExact || (areLoose && (isLoose(0, ofLines) || isLoose(1, ofLines))) ? within : [];
  });
}
