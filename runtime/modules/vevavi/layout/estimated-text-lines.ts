/** Widths in hundredths of the font size, so that sums stay exact. */
const whiteSpaceWidth = 34;
const latinWidth = 56;
const otherWidth = 100;

/** How many lines a text takes that has room for `lineUnits` full-width characters in each, up to `mostLines`. */
export function estimatedTextLines(text: string | undefined, lineUnits: number, mostLines: number): number {
  if (!text) return 0;
  const lineWidth = lineUnits * 100;
  let width = 0;
  for (const character of text) {
    width += characterWidth(character);
    // Some texts are long, and no more than the first lines are shown.
    if (width > lineWidth * (mostLines - 1)) return mostLines;
  }
  return Math.max(1, Math.ceil(width / lineWidth));
}

function characterWidth(character: string): number {
  if (/\s/.test(character)) return whiteSpaceWidth;
  return character <= '\u00ff' ? latinWidth : otherWidth;
}
