import { existsSync, lstatSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileContentIdentity } from '../../project-folder/atomic-files.js';
import { inPlaceOf } from '../../project-folder/project-files.js';
import { ReadingBudget } from '../../project-folder/reading-budget.js';

/** Where the file of a card lies, on its canvas or in the trash, and what it held when it was last looked at. */
export interface CardPlace {
  nodeId: string;
  /** Relative to the project. */
  path: string;
  contentHash: string | null;
}

/**
 * Somebody elsewhere has moved or renamed files of cards, and whatever synchronises the folder has brought the new files
 * before it took the old ones away. Left there, these would count as new files of the user.
 */
export function removeLeftFiles(projectRoot: string, before: readonly CardPlace[], now: readonly CardPlace[]): void {
  const places = new Map(now.map(({ nodeId, path }) => [nodeId, join(projectRoot, path)]));
  const inUse = new Set(now.map(({ path }) => path));
  const budget = new ReadingBudget();
  for (const { nodeId, path: relativePath, contentHash } of before) {
    const place = places.get(nodeId);
    // Without a file there, this one may be the card's own, which somebody has renamed since.
    if (place === undefined || inUse.has(relativePath) || !existsSync(place)) continue;
    const path = join(projectRoot, relativePath);
    try {
      const status = lstatSync(path, { throwIfNoEntry: false });
      // What somebody has written there since stays.
      const isLeft =
        status?.isFile() && budget.take(status.size) && fileContentIdentity(path).contentHash === contentHash;
      if (isLeft) inPlaceOf(path, (place) => rmSync(place));
    } catch (error) {
      console.warn(`A file stays where a card had it before: ${path}`, error);
    }
  }
}
