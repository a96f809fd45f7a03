import { readFileSync } from 'node:fs';
import { decodeText } from '../../platform/decode-text.js';

/** In whichever encoding the user has written it. */
export function readTextFile(path: string): string {
  return decodeText(readFileSync(path));
}
