import { lstatSync } from 'node:fs';
import { join, parse } from 'node:path';
import { numberedNames } from './file-names.js';

/** Where a file of this name can lie without replacing another: "Film.mp4", "Film 2.mp4" and so on. */
export function freePlace(folder: string, fileName: string): string {
  const { name, ext } = parse(fileName);
  for (const candidate of numberedNames(name, ext)) {
    const path = join(folder, candidate);
    if (!lstatSync(path, { throwIfNoEntry: false })) return path;
  }
  throw new Error(`No name is free for "${fileName}"`);
}
