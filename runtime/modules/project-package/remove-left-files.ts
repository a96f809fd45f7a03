import { lstatSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileContentIdentity } from '../../project-folder/atomic-files.js';
import { inPlaceOf } from '../../project-folder/project-files.js';
import { ReadingBudget } from '../../project-folder/reading-budget.js';

/** Where the file of each card lies, on its canvas or in the trash, by the id of the card. Relative to the project. */
export type CardPlaces = ReadonlyMap<string, string>;

/**
 * Somebody elsewhere has moved files of cards, as into the trash, and whatever synchronises the folder has brought the new
 * files before it took the old ones away. Left there, these would count as new files of the user.
 */
export function removeLeftFiles(projectRoot: string, before: CardPlaces, now: CardPlaces): void {
  const inUse = new Set(now.values());
  const budget = new ReadingBudget();
  for (const [nodeId, place] of before) {
    const newPlace = now.get(nodeId);
    if (newPlace === undefined || inUse.has(place)) continue;
    const [left, moved] = [join(projectRoot, place), join(projectRoot, newPlace)];
    try {
      if (isSameContent(left, moved, budget)) inPlaceOf(left, (path) => rmSync(path));
    } catch (error) {
      console.warn(`A file stays where a card had it before: ${left}`, error);
    }
  }
}

function isSameContent(left: string, moved: string, budget: ReadingBudget): boolean {
  const [one, other] = [left, moved].map((path) => lstatSync(path, { throwIfNoEntry: false }));
  if (!one?.isFile() || !other?.isFile() || one.size !== other.size || !budget.take(one.size * 2)) return false;
  return fileContentIdentity(left).contentHash === fileContentIdentity(moved).contentHash;
}
