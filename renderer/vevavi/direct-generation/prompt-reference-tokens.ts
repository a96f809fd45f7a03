// A prompt names its references by tokens, each of which the editor draws as a chip. They are left out of what is sent:
// there the order of the references says which one is meant.

const separator = '\u2063';
const anyToken = /\u2063reference:([^\u2063]*)\u2063/g;
/** How the agent's messages name the selected cards: `[^1]`. */
const anyFootnote = /\[\^\d+\]/g;

export function promptReferenceToken(nodeId: string): string {
  return `${separator}reference:${nodeId}${separator}`;
}

/** Puts the references of `order` where the text has its footnotes, and those left over at its end. */
export function placeReferenceTokens(text: string, referenceNodeIds: string[], order: string[]): string {
  const left = [...new Set(order)].filter((id) => referenceNodeIds.includes(id));
  const placed = text.replace(anyToken, '').replace(anyFootnote, () => {
    const id = left.shift();
    return id === undefined ? '' : promptReferenceToken(id);
  });
  return [withSingleSpaces(placed), ...left.map(promptReferenceToken)].filter(Boolean).join(' ');
}

/** Names the reference at the end of the text, and nowhere else. */
export function insertReferenceToken(text: string, nodeId: string): string {
  const token = promptReferenceToken(nodeId);
  const others = text.replaceAll(token, '').replace(/ {2,}/g, ' ').trimEnd();
  return `${others}${others && ' '}${token} `;
}

/** The references in the order in which the text names them, then all others. */
export function referenceOrder(text: string, referenceNodeIds: string[]): string[] {
  return [...new Set([...namedReferences(text, referenceNodeIds), ...referenceNodeIds])];
}

export function namedReferences(text: string, referenceNodeIds: string[]): string[] {
  const named = [...text.matchAll(anyToken)].map(([, id = '']) => id);
  return [...new Set(named)].filter((id) => referenceNodeIds.includes(id));
}

/** The text without the tokens of cards that are no references any more. */
export function withoutLostReferences(text: string, referenceNodeIds: string[]): string {
  return text.replace(anyToken, (token, id) => (referenceNodeIds.includes(id) ? token : ''));
}

export function promptWithoutReferences(text: string): string {
  return withSingleSpaces(text.replace(anyToken, '').replace(anyFootnote, ''));
}

const withSingleSpaces = (text: string) => text.replace(/ {2,}/g, ' ').trim();
