import {
  promptReferenceToken,
  referencesNamedIn,
  replaceReferenceTokens,
} from '../../../shared/generation/prompt-references.js';

/** How the agent's messages name the selected cards: `[^1]`. */
const anyFootnote = /\[\^\d+\]/g;

/** Puts the references, in their order, where the text has its footnotes. */
export function placeReferenceTokens(text: string, order: readonly string[]): string {
  const named = new Set(referencesNamedIn(text));
  const left = order.filter((id) => !named.has(id));
  return text.replace(anyFootnote, () => {
    const id = left.shift();
    return id === undefined ? '' : promptReferenceToken(id);
  });
}

/** Names the reference at the end of the text, and nowhere else. */
export function insertReferenceToken(text: string, nodeId: string): string {
  const token = promptReferenceToken(nodeId);
  const others = text.replaceAll(token, '').replace(/ {2,}/g, ' ').trimEnd();
  return `${others}${others && ' '}${token} `;
}

/** The references in the order that the user gave them, or else in which the text names them, then all others. */
export function referenceOrder(
  text: string,
  { referenceIds, given }: { referenceIds: readonly string[]; given: readonly string[] },
): string[] {
  const wanted = given.length ? given : referencesNamedIn(text);
  return [...new Set([...wanted, ...referenceIds])].filter((id) => referenceIds.includes(id));
}

/** The text without the tokens of cards that are no references any more. */
export function withoutLostReferences(text: string, referenceIds: readonly string[]): string {
  return replaceReferenceTokens(text, (id, token) => (referenceIds.includes(id) ? token : ''));
}
