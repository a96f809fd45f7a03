import { decodeText } from '../../platform/decode-text.js';
import { readFile } from './project-files.js';

/** Reads a text in whichever encoding the user has written it. */
export function readTextFile(path: string): string {
  return decodeText(readFile(path));
}
