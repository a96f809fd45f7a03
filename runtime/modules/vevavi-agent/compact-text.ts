import { singleLine } from '../vevavi/domain/vevavi-node-text.js';

/** A text among many that the model reads: on one line, and cut after so many UTF-16 units. */
export const compactText = (text: string | undefined, limit: number): string | undefined =>
  text ? cut(singleLine(text), limit) : undefined;

/** What somebody has written keeps its lines: they may be verses, or a list. */
export const cutWords = (text: string | undefined, limit: number): string | undefined =>
  text ? cut(text.trim(), limit) : undefined;

/** Half of a character that the cut went through is left out. */
const cut = (text: string, limit: number): string =>
  text.length > limit ? `${text.slice(0, limit).replace(/[\uD800-\uDBFF]$/, '')}…` : text;
