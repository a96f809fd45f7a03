import { keptTexts } from '../../app/bridge/kept-texts.js';

/** What somebody has written into a card, and what the card said when they began. */
export interface Writing {
  text: string;
  over: string;
}

const keyOf = (nodeId: string) => `card:${nodeId}`;

/** Texts that are not in their cards yet, by card. */
export const unsavedTexts = {
  read: (nodeId: string): Writing | undefined => keptTexts.read(keyOf(nodeId)),
  keep: (nodeId: string, writing: Writing): void => keptTexts.keep(keyOf(nodeId), writing),
  forget: (nodeId: string): void => keptTexts.forget(keyOf(nodeId)),
};
