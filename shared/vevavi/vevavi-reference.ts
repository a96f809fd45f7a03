/** How prompts, messages and reference lists name a canvas node. */
export type VevaviReferenceFootnote = `[^${number}]`;

/** The mark of the reference at `index`, counted from 0; readers count from 1. */
export function vevaviSelectionFootnoteToken(index: number): VevaviReferenceFootnote {
  return `[^${index + 1}]`;
}

/** The title of a card that has none, for agents and in stored messages. Pages name such a card by what it is. */
export const untitledNodeTitle = 'Untitled Node';
