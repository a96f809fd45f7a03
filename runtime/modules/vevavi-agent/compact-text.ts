import { singleLine } from '../vevavi/domain/vevavi-node-text.js';

/** A text among many that the model reads: on one line, and cut after so many UTF-16 units. */
export function compactText(text: string | undefined, limit: number): string | undefined {
  if (!text) return undefined;
  const line = singleLine(text);
  // Half of a character that the cut went through is left out.
  return line.length > limit ? `${line.slice(0, limit).replace(/[\uD800-\uDBFF]$/, '')}…` : line;
}
