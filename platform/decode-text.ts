import { isUtf8 } from 'node:buffer';

/** Tells text from other content: only UTF-16 has zeros in texts, and it says so first. */
export function holdsText(bytes: Uint8Array): boolean {
  return !bytes.includes(0) || utf16Of(bytes) !== undefined;
}

/**
 * Texts of users need not be in UTF-8: spreadsheets and editors of other systems write what is usual there. Read wrongly,
 * such a text would be lost with the first edit. `isCut` says that the file goes on.
 */
export function decodeText(bytes: Uint8Array, { isCut = false } = {}): string {
  // As part of a stream: otherwise Node.js 20 takes the euro sign and the quotation marks of Windows for controls.
  return new TextDecoder(textEncoding(bytes, isCut)).decode(bytes, { stream: true });
}

/** The encoding, under a name that browsers know, too. */
export function textEncoding(bytes: Uint8Array, isCut = false): string {
  // The cut may have left up to three bytes of a letter.
  const ends = isCut ? [0, 1, 2, 3] : [0];
  if (ends.some((length) => isUtf8(bytes.subarray(0, bytes.length - length)))) return 'utf-8';
  const utf16 = utf16Of(bytes);
  if (utf16) return utf16;
  if (isCyrillic(bytes)) return 'windows-1251';
  if (isJapanese(bytes)) return 'shift_jis';
  return chineseEncoding(bytes) ?? 'windows-1252';
}

function utf16Of([first, second]: Uint8Array): string | undefined {
  if (first === 0xff && second === 0xfe) return 'utf-16le';
  return first === 0xfe && second === 0xff ? 'utf-16be' : undefined;
}

/** Whole words of small letters, which lie at the end of the range. Western texts have one or two accents side by side. */
function isCyrillic(bytes: Uint8Array): boolean {
  let [high, small, inWords] = [0, 0, 0];
  for (let at = 0; at < bytes.length; ) {
    let end = at;
    for (; bytes[end]! >= 0x80; end += 1) if (bytes[end]! >= 0xe0) small += 1;
    high += end - at;
    if (end - at > 2) inWords += end - at;
    at = end + 1;
  }
  return inWords > high / 2 && small > high * 0.6;
}

/** Two bytes for each character, and much of it in syllables, which begin with bytes that others hardly use. */
function isJapanese(bytes: Uint8Array): boolean {
  let [characters, syllables] = [0, 0];
  for (let at = 0; at + 1 < bytes.length; at += 1) {
    const first = bytes[at]!;
    const isFirst = isBetween(first, 0x81, 0x9f) || isBetween(first, 0xe0, 0xfc);
    if (!isFirst || !isBetween(bytes[at + 1], 0x40, 0xfc)) continue;
    characters += 1;
    if (first <= 0x83) syllables += 1;
    at += 1;
  }
  return syllables > characters / 3;
}

/**
 * Chinese in two bytes for each character, mainland or traditional, whichever has more of its common ones. A letter with
 * an accent and the one after it make a character too, but a rare one, or one that stands alone.
 */
function chineseEncoding(bytes: Uint8Array): string | undefined {
  let [characters, mainland, traditional] = [0, 0, 0];
  let end = -1;
  const isCharacter = (at: number) => isBetween(bytes[at], 0x81, 0xfe) && isBetween(bytes[at + 1], 0x40, 0xfe);
  for (let at = 0; at + 1 < bytes.length; at += 1) {
    if (!isCharacter(at)) continue;
    const [first, second] = [bytes[at]!, bytes[at + 1]!];
    characters += 1;
    if (second >= 0xa1 && (isBetween(first, 0xa1, 0xa3) || isBetween(first, 0xb0, 0xd7))) mainland += 1;
    if (isBetween(first, 0xa1, 0xc6) && (at === end || isCharacter(at + 2))) traditional += 1;
    at += 1;
    end = at + 1;
  }
  if (Math.max(mainland, traditional) <= characters / 2) return undefined;
  // Of mainland characters, too, half would be common in the other encoding.
  return traditional > mainland && mainland < characters * 0.75 ? 'big5' : 'gb18030';
}

const isBetween = (byte: number | undefined, least: number, most: number) =>
  byte !== undefined && byte >= least && byte <= most;
