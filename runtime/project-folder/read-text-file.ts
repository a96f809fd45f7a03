import { isUtf8 } from 'node:buffer';
import { readFileSync } from 'node:fs';

/**
 * Texts of users need not be in UTF-8: spreadsheets and editors of other systems write what is usual there. Read wrongly,
 * such a text would be lost with the first edit of its card.
 */
export function readTextFile(path: string): string {
  const bytes = readFileSync(path);
  // As part of a stream: otherwise Node.js 20 takes the euro sign and the quotation marks of Windows for controls.
  return new TextDecoder(encodingOf(bytes)).decode(bytes, { stream: true });
}

function encodingOf(bytes: Buffer): string {
  if (isUtf8(bytes)) return 'utf-8';
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le';
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return 'utf-16be';
  // Chinese characters take two bytes. Letters with accents take one, and seldom only stand in pairs.
  const runs = bytes.toString('latin1').match(/[\x80-\xff]+/g) ?? [];
  return runs.every(({ length }) => length % 2 === 0) ? 'gb18030' : 'windows-1252';
}
