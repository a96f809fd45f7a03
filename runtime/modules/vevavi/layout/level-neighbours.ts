import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { listsByKey } from '../../../../shared/values/lists-by-key.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import type { LayoutAxes } from './vevavi-layout-coordinates.js';

export type Pair<Card extends Rectangle> = readonly [Card, Card];

const farthestNeighbour = 640;
/** How much of the shorter card must lie beside the longer one, as a part. */
const leastBeside = 1 / 8;

/**
 * Cards that see one another along the lines of an axis: for rows, those that stand beside one another. Of several on one side
 * it is the one that is nearest to being level.
 */
export function neighboursOf<Card extends Rectangle>(cards: readonly Card[], axes: LayoutAxes): Pair<Card>[] {
  const { along, across, length, breadth } = axes;
  const areBeside = (one: Card, other: Card) => {
    const start = Math.max(one[along], other[along]);
    const end = Math.min(one[along] + one[length], other[along] + other[length]);
    return end - start >= leastBeside * Math.min(one[length], other[length]);
  };
  const grid = new RectangleGrid(cards);
  const pairs = cards.flatMap((card) => {
    const behind = grid
      .numbersAt({ ...card, [breadth]: card[breadth] + farthestNeighbour })
      .map((number) => cards[number]!)
      .filter((other) => other[across] > card[across] && areBeside(card, other));
    const isHidden = (other: Card) =>
      behind.some((between) => between[across] + between[breadth] <= other[across] && areBeside(between, other));
    return behind.filter((other) => !isHidden(other)).map((other): Pair<Card> => [card, other]);
  });
  const [before, behind] = [new Set<Card>(), new Set<Card>()];
  return byNearness(pairs, axes).filter(([one, other]) => {
    if (before.has(one) || behind.has(other)) return false;
    before.add(one);
    behind.add(other);
    return true;
  });
}

/** The pairs of each two lines that stand across the axis. */
export const pairsOfTwoLines = <Card extends Rectangle>(
  pairs: readonly Pair<Card>[],
  { across }: LayoutAxes,
): Pair<Card>[][] => [...listsByKey(pairs.map((pair) => [pair.map((card) => card[across]).join(), pair])).values()];

/** How much farther the second one of a pair stands. */
export const differenceOf = ([one, other]: Pair<Rectangle>, { along }: LayoutAxes) => other[along] - one[along];

/** The pairs, first those that are nearest to being level. */
export const byNearness = <Card extends Rectangle>(pairs: readonly Pair<Card>[], axes: LayoutAxes) =>
  pairs.toSorted((one, other) => Math.abs(differenceOf(one, axes)) - Math.abs(differenceOf(other, axes)));

/** How far pairs are from being level, on average, apart from what is usual among them. */
export function crookednessOf(pairs: readonly Pair<Rectangle>[], axes: LayoutAxes): number {
  const usual = usualDifference(pairs, axes);
  const ways = pairs.map((pair) => Math.abs(differenceOf(pair, axes) - usual));
  return ways.reduce((sum, way) => sum + way, 0) / Math.max(1, pairs.length);
}

export function usualDifference(pairs: readonly Pair<Rectangle>[], axes: LayoutAxes): number {
  const inTurn = pairs.map((pair) => differenceOf(pair, axes)).sort((one, other) => one - other);
  const [one = 0, other = 0] = [inTurn[(inTurn.length - 1) >> 1], inTurn[inTurn.length >> 1]];
  return Math.abs(one) < Math.abs(other) ? one : other;
}
