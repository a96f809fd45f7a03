import { readFileSync } from 'node:fs';
import { decodeText } from '../../platform/decode-text.js';

/** Reads a text in whichever encoding the user has written it. */
export function readTextFile(path: string): string {
  return decodeText(readFileSync(path));
}
