import type { LinedCard } from './even-lines.js';
import type { GroupContents } from './kept-level.js';
import { coveringOf, faultsOf } from './tidiest-order.js';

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
