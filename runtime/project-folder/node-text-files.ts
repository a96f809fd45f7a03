import { extname } from 'node:path';

const maximumTextBytes = 1024 ** 2;
const textExtensions = new Set(['.md', '.txt', '.json', '.csv']);

/** Whether a card can show all that is in a file of this name, if that is not too large. */
export function isTextFileName(name: string): boolean {
  return textExtensions.has(extname(name).toLowerCase());
}

/** Whether a card shows all that is in the file. */
export function isNodeText(name: string, byteSize: number): boolean {
  return byteSize <= maximumTextBytes && isTextFileName(name);
}
