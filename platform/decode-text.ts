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
  return utf16Of(bytes) ?? (isChinese(bytes) ? 'gb18030' : 'windows-1252');
}

function utf16Of([first, second]: Uint8Array): string | undefined {
  if (first === 0xff && second === 0xfe) return 'utf-16le';
  return first === 0xfe && second === 0xff ? 'utf-16be' : undefined;
}

/** A letter with an accent and the one after it make a Chinese character too, but a rare one. */
function isChinese(bytes: Uint8Array): boolean {
  let characters = 0;
  let common = 0;
  for (let at = 0; at + 1 < bytes.length; at += 1) {
    const [first, second] = [bytes[at]!, bytes[at + 1]!];
    if (!isBetween(first, 0x81, 0xfe) || !isBetween(second, 0x40, 0xfe)) continue;
    characters += 1;
    if (second >= 0xa1 && (isBetween(first, 0xa1, 0xa3) || isBetween(first, 0xb0, 0xd7))) common += 1;
    at += 1;
  }
  return common > characters / 2;
}

const isBetween = (byte: number, least: number, most: number) => byte >= least && byte <= most;
