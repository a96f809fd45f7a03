import { promptReferenceToken, replaceReferenceTokens } from '../../../shared/generation/prompt-references.js';

/** How the agent's messages name the selected cards: `[^1]`. */
const anyFootnote = /\[\^(\d+)\]/g;

/** Puts the references, in their order, where the text has its footnotes. */
export function placeReferenceTokens(text: string, order: readonly string[]): string {
  return text.replace(anyFootnote, (_, number) => {
    const id = order[Number(number) - 1];
    return id === undefined ? '' : promptReferenceToken(id);
  });
}

/** Names the reference at the end of the text, and nowhere else. */
export function insertReferenceToken(text: string, nodeId: string): string {
  const token = promptReferenceToken(nodeId);
  const others = text.replaceAll(token, '').replace(/ {2,}/g, ' ').trimEnd();
  return `${others}${others && ' '}${token} `;
}

/** The text without the tokens of cards that are no references any more. */
export function withoutLostReferences(text: string, referenceIds: readonly string[]): string {
  return replaceReferenceTokens(text, (id, token) => (referenceIds.includes(id) ? token : ''));
}
