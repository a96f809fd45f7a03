import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { listsByKey } from '../../../../shared/values/lists-by-key.js';
import { byNearness, type Pair } from './level-neighbours.js';
import { areEven, mostShared } from './usual-gap.js';
import type { LayoutAxes } from './vevavi-layout-coordinates.js';

interface LineRules<Card> {
  axes: LayoutAxes;
  /** Which cards stand in the way of each. */
  before: ReadonlyMap<Card, readonly Card[]>;
  /** Cards that hold their places. */
  held: ReadonlySet<Card>;
}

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
  { axes, before, held }: LineRules<Card>,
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

/**
 * Where lines begin: where a card stands at even distances, or else where most stand. Of several such places, it is the one
 * that makes the gaps on both sides most alike.
 */
export function startsOf<Card extends Rectangle>(
  lines: readonly (readonly Card[])[],
  { axes: { along, length }, before, held }: LineRules<Card>,
): number[] {
  const behind = listsByKey([...before].flatMap(([card, inWay]) => inWay.map((other) => [other, card] as const)));
  const places = new Map<Card, number>();
  const offers = lines.map((line) => {
    const offered = mostShared([...line, ...line.filter((card) => held.has(card))].map((card) => card[along])).values;
    for (const card of line) places.set(card, offered[0]!);
    return offered;
  });
  return lines.map((line, at) => {
    const ends = line.flatMap((card) => before.get(card)!.map((other) => places.get(other)! + other[length]));
    const nexts = line.flatMap((card) => (behind.get(card) ?? []).map((other) => places.get(other)! - card[length]));
    const unevenness = (place: number) =>
      ends.length > 0 && nexts.length > 0 ? Math.abs(place - Math.max(...ends) - (Math.min(...nexts) - place)) : 0;
    const [start] = offers[at]!.toSorted((one, other) => unevenness(one) - unevenness(other));
    for (const card of line) places.set(card, start!);
    return start!;
  });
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
