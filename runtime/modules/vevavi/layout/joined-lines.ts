import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { byNearness, type Pair } from './level-neighbours.js';
import { areEven } from './usual-gap.js';
import type { LayoutAxes } from './vevavi-layout-coordinates.js';

/** How far a card of a line may stand behind another one of it. */
const mostUneven = 104;
/** How far a single card may push a line that it joins. */
const mostPushed = 48;

/**
 * The lines into which pairs join cards, the nearest first. None has cards that are in the way of one another, and each comes
 * after all that is in its way.
 */
export function joinedLines<Card extends Rectangle>(
  cards: readonly Card[],
  pairs: readonly Pair<Card>[],
  { axes, before, held }: { axes: LayoutAxes; before: ReadonlyMap<Card, readonly Card[]>; held: ReadonlySet<Card> },
): Card[][] {
  const lineOf = new Map(cards.map((card) => [card, [card]]));
  const linesBefore = (line: readonly Card[], start = -Infinity) =>
    line.flatMap((card) =>
      before.get(card)!.flatMap((inWay) => (inWay[axes.along] >= start ? [lineOf.get(inWay)!] : [])),
    );
  const isBehind = (line: Card[], other: Card[]): boolean => {
    const start = Math.min(...other.map((card) => card[axes.along])) - mostUneven;
    const found = new Set([line]);
    // The set grows while it is walked.
    for (const each of found) {
      for (const next of linesBefore(each, start)) {
        if (next === other) return true;
        found.add(next);
      }
    }
    return false;
  };
  const hasRoomAt = (card: Card, place: number, most: number) =>
    before.get(card)!.every((inWay) => inWay[axes.along] + inWay[axes.length] <= place + most);
  /** Whether a line may go to a place that is held: besides what is there, only single cards do, where they have room. */
  const goesTo = (line: readonly Card[], place: number) =>
    line.every((card) => areEven(card[axes.along], place)) ||
    (line.length === 1 && !held.has(line[0]!) && hasRoomAt(line[0]!, place, 0));
  const goesWith = (line: readonly Card[], next: readonly Card[]) => {
    const firm = next.find((card) => held.has(card));
    const isPushing =
      line.length < next.length &&
      next.length > 2 &&
      !line.every((card) => hasRoomAt(card, next[0]![axes.along], mostPushed));
    return !isPushing && (!firm || goesTo(line, firm[axes.along]));
  };
  for (const [one, other] of byNearness(pairs, axes)) {
    const [line, next] = [lineOf.get(one)!, lineOf.get(other)!];
    if (line === next || !goesWith(line, next) || !goesWith(next, line)) continue;
    if (isBehind(line, next) || isBehind(next, line)) continue;
    line.push(...next);
    for (const card of next) lineOf.set(card, line);
  }
  return inOrder([...new Set(lineOf.values())], linesBefore);
}

/** Not recursive: very many lines may follow one another. */
function inOrder<Line>(lines: readonly Line[], linesBefore: (line: Line) => readonly Line[]): Line[] {
  const [opened, placed] = [new Set<Line>(), new Set<Line>()];
  const left = lines.toReversed();
  while (left.length > 0) {
    const line = left.at(-1)!;
    if (opened.has(line)) {
      placed.add(line);
      left.pop();
    } else {
      opened.add(line);
      for (const next of linesBefore(line)) if (!opened.has(next)) left.push(next);
    }
  }
  return [...placed];
}
