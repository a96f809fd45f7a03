/**
 * Advance widths from the blank to the tilde, in hundredths of the font size. They are those of Noto Sans CJK SC, which the
 * pages' style sheet names; the fonts of other systems are about as wide.
 */
const asciiWidths = [
  22, 32, 47, 55, 55, 92, 68, 28, 34, 34, 47, 55, 28, 35, 28, 39, 55, 55, 55, 55, 55, 55, 55, 55, 55, 55, 28, 28, 55,
  55, 55, 47, 95, 61, 66, 64, 69, 59, 55, 69, 73, 29, 53, 65, 54, 81, 72, 74, 63, 74, 63, 60, 60, 72, 57, 88, 57, 53,
  60, 34, 39, 34, 55, 56, 61, 56, 62, 51, 62, 55, 32, 56, 61, 27, 27, 55, 28, 93, 61, 61, 62, 62, 39, 47, 38, 61, 52,
  80, 50, 52, 47, 34, 27, 34, 55,
];
const otherLetterWidth = 58;
const fullWidth = 100;
const codeWidth = 60;
const boldness = 1.06;

export interface TextStyle {
  fontSize: number;
  isBold?: boolean;
  isCode?: boolean;
}

/** How many lines a text of one paragraph takes in a column of this width, up to `mostLines`. Browsers break it so, too. */
export function textLines(text: string, width: number, style: TextStyle, mostLines = Infinity): number {
  if (!text) return 0;
  const lineWidth = (100 * width) / (style.fontSize * (style.isBold ? boldness : 1));
  let lines = 1;
  /** What stands in the line before the present word, and how much of that word there is. */
  let [before, word] = [0, 0];
  let previous = '';
  for (const character of text) {
    if (lines >= mostLines) return mostLines;
    const added = characterWidth(character, style);
    if (mayBreakBetween(previous, character)) [before, word] = [before + word, 0];
    previous = character;
    // Blanks may reach over the edge.
    if (!/\s/.test(character) && before + word + added > lineWidth) {
      if (before > 0) lines += 1;
      before = 0;
      if (word > 0 && word + added > lineWidth) {
        lines += 1;
        word = 0;
      }
    }
    word += added;
  }
  return Math.min(lines, mostLines);
}

/** How wide a text is in one line. */
export function textWidth(text: string, style: TextStyle): number {
  let width = 0;
  for (const character of text) width += characterWidth(character, style);
  return (width * style.fontSize * (style.isBold ? boldness : 1)) / 100;
}

const isFullWidth = (character: string) => character >= '\u2e80';
/** Signs that fonts for Chinese draw as wide as its own, also among Latin letters. */
const isWideSign = (character: string) => '·‘’“”…•×→'.includes(character);
const neverFirst = /[\s!),.:;?\]}’”…、。〉》」』】〕！），．：；？］｝]/u;

function mayBreakBetween(previous: string, next: string): boolean {
  if (!previous || neverFirst.test(next)) return false;
  return /[\s/–—-]/.test(previous) || isFullWidth(previous) || isFullWidth(next);
}

function characterWidth(character: string, { isCode }: TextStyle): number {
  if (isFullWidth(character)) return fullWidth;
  if (isCode) return codeWidth;
  if (isWideSign(character)) return fullWidth;
  // An accent takes no room of its own.
  if (/\p{M}/u.test(character)) return 0;
  return asciiWidths[character.normalize('NFD').charCodeAt(0) - 32] ?? otherLetterWidth;
}
