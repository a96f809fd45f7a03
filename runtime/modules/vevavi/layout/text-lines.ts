/** Advance widths from the blank to the tilde, in thousandths of the font size, as pages draw them. */
interface Face {
  ascii: readonly number[];
  otherLetter: number;
}

/** Noto Sans CJK SC, which the pages' style sheet names. The fonts of other systems are about as wide. */
const regular: Face = {
  ascii: [
    224, 323, 475, 555, 555, 921, 680, 279, 338, 338, 467, 555, 278, 347, 278, 392, 555, 555, 555, 555, 555, 555, 555,
    555, 555, 555, 278, 278, 555, 555, 555, 474, 946, 608, 657, 638, 688, 589, 552, 689, 728, 293, 535, 646, 543, 812,
    723, 742, 633, 742, 635, 596, 599, 721, 575, 878, 573, 531, 603, 338, 392, 338, 555, 559, 606, 563, 618, 510, 620,
    554, 322, 564, 607, 275, 275, 552, 284, 926, 610, 606, 620, 620, 388, 468, 377, 607, 521, 802, 498, 521, 475, 338,
    270, 338, 555,
  ],
  otherLetter: 600,
};
const bold: Face = {
  ascii: [
    227, 370, 577, 590, 590, 963, 740, 326, 378, 378, 507, 590, 325, 370, 325, 387, 590, 590, 590, 590, 590, 590, 590,
    590, 590, 590, 325, 325, 590, 590, 590, 514, 1007, 641, 681, 656, 714, 615, 585, 717, 757, 330, 568, 686, 578, 853,
    749, 770, 667, 770, 682, 624, 625, 748, 619, 915, 627, 580, 613, 378, 387, 378, 590, 567, 626, 591, 644, 527, 644,
    581, 360, 597, 640, 304, 306, 604, 315, 964, 641, 626, 644, 644, 436, 495, 421, 637, 576, 863, 562, 574, 511, 378,
    296, 378, 590,
  ],
  otherLetter: 640,
};
const fullWidth = 1000;
const emojiWidth = 1250;
const codeWidth = 602;
/** What pages leave between a Chinese character and a Latin one. */
const betweenScripts = 125;

export interface TextStyle {
  fontSize: number;
  isBold?: boolean;
  isCode?: boolean;
}

/** How many lines a text of one paragraph takes in a column of this width, up to `mostLines`. Browsers break it so, too. */
export function textLines(text: string, width: number, style: TextStyle, mostLines = Infinity): number {
  if (!text) return 0;
  const lineWidth = (1000 * width) / style.fontSize;
  let lines = 1;
  /** What stands in the line before the present word, and how much of that word there is. */
  let [before, word] = [0, 0];
  let previous = '';
  for (const character of text) {
    if (lines >= mostLines) return mostLines;
    const added = characterWidth(character, style);
    word += gapBetween(previous, character);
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
  let previous = '';
  for (const character of text) {
    width += gapBetween(previous, character) + characterWidth(character, style);
    previous = character;
  }
  return (width * style.fontSize) / 1000;
}

const isFullWidth = (character: string) => character >= '\u2e80';
/** Signs that fonts for Chinese draw as wide as its own, also among Latin letters. */
const isWideSign = (character: string) => /[§±¶·×÷\u2010-\u2e7f]/.test(character) && !/[‐‑–′″‹›€™]/.test(character);
const neverFirst = /[\s!"%'),./:;?\]|}’”…、。〉》」』】〕！），．：；？］｝-]/u;
const neverLast = /["([{‘“〈《「『【〔（［｛]/u;

function mayBreakBetween(previous: string, next: string): boolean {
  if (/\s/.test(previous)) return !/\s/.test(next);
  if (!previous || neverFirst.test(next) || neverLast.test(previous)) return false;
  if (previous === '—' || next === '—') return previous !== next;
  return (previous === '-' && /\D/.test(next)) || isFullWidth(previous) || isFullWidth(next);
}

const isIdeograph = (character: string) => /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u.test(character);
/** Half-width marks are set off as well where the text is Chinese. */
const isSetOff = (character: string) => /[\p{L}\p{N}!#%&,.:;?@\\•]/u.test(character) && !isFullWidth(character);

function gapBetween(previous: string, next: string): number {
  const isGap = (isIdeograph(previous) && isSetOff(next)) || (isSetOff(previous) && isIdeograph(next));
  return isGap ? betweenScripts : 0;
}

function characterWidth(character: string, { isCode, isBold }: TextStyle): number {
  if (isFullWidth(character)) return character.length > 1 ? emojiWidth : fullWidth;
  if (isCode) return codeWidth;
  if (isWideSign(character)) return fullWidth;
  // An accent takes no room of its own.
  if (/\p{M}/u.test(character)) return 0;
  const { ascii, otherLetter } = isBold ? bold : regular;
  return ascii[character.normalize('NFD').charCodeAt(0) - 32] ?? otherLetter;
}
