import { listsByKey } from '../../../../shared/values/lists-by-key.js';
import type { LinedCard } from './even-lines.js';
import type { GroupContents } from './kept-level.js';
import { coveringOf, faultsOf } from './tidiest-order.js';
import { placementGap } from './vevavi-fragment-placement.js';
import { layoutAxes } from './vevavi-layout-coordinates.js';

/**
 * The new places of cards and groups, without those that bring no order to what people see: a group stays where it was, with
 * whatever goes the same way, unless that leaves more faults.
 */
export function worthwhileMoves(
  before: readonly LinedCard[],
  after: readonly LinedCard[],
  contents: GroupContents = new Map(),
): readonly LinedCard[] {
  if (!before.some(({ isGroup }) => isGroup)) return after;
  const faults = (cards: readonly LinedCard[]) => seenFaults(before, cards, contents);
  let placed = after;
  let least = faults(placed);
  for (const { along } of Object.values(layoutAxes)) {
    const ways = listsByKey(after.map((card, at) => [card[along] - before[at]![along], at] as const));
    for (const [way, numbers] of [...ways].sort(([one], [other]) => Math.abs(other) - Math.abs(one))) {
      if (way === 0 || !numbers.some((number) => before[number]!.isGroup)) continue;
      const left = placed.map((card, at) => (numbers.includes(at) ? { ...card, [along]: before[at]![along] } : card));
      const now = faults(left);
      if (now > least || (now === least && Math.abs(way) < placementGap)) continue;
      placed = left;
      least = now;
    }
  }
  return placed;
}

const groupsAmong = (cards: readonly LinedCard[]) => cards.filter(({ isGroup }) => isGroup);

/** What is not in order for people, who see the cards in groups and the frames of these. */
export const seenFaults = (before: readonly LinedCard[], after: readonly LinedCard[], contents: GroupContents) =>
  faultsOf(seenCards(before, contents), seenCards(after, contents)) +
  faultsOf(groupsAmong(before), groupsAmong(after)) +
  6 * coveringOf(after);

export const seenCards = (cards: readonly LinedCard[], contents: GroupContents) =>
  cards.flatMap((card) => seenIn(card, contents));

const seenIn = (card: LinedCard, contents: GroupContents): readonly LinedCard[] =>
  contents
    .get(card.nodeId)
    ?.map((part, at) => ({ ...part, nodeId: `${card.nodeId} ${at}`, x: card.x + part.x, y: card.y + part.y })) ?? [
    card,
  ];
