import { lstatSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { resolveVevaviPath, withForwardSlashes } from '../../project-folder/project-paths.js';
import { isTransientVevaviFile } from './recover-vevavi-file-backups.js';
import type { VevaviCardFile } from './vevavi-file-hosts.js';

/** A file whose content has to be looked at. */
export interface UnknownFile {
  /** In the folder of the canvas. */
  filePath: string;
  path: string;
  mtimeMs: number;
}

export interface OutsideChanges {
  /** Cards without their file. */
  missing: VevaviCardFile[];
  /** Their time or size is no longer the one that we saw last. */
  touched: (UnknownFile & { card: VevaviCardFile })[];
  /** No card has them. */
  added: UnknownFile[];
}

/** As file managers have it: "2.png" comes before "10.png". */
const fileOrder = new Intl.Collator(undefined, { numeric: true });

/** Hidden files, and those that editors, office programs and file managers keep beside the user's own. */
const othersOwnName = /^\.|^~\$|~$|^(?:thumbs\.db|desktop\.ini)$/i;

/**
 * Compares the cards of a canvas with its folder, by names, times and sizes alone: most reads of a canvas find thousands
 * of files as they were. What cannot be the file of a card is reported and left out.
 */
export function findOutsideChanges(
  vevaviRoot: string,
  cards: readonly VevaviCardFile[],
  reportUnusable: (filePath: string, reason: unknown) => void,
): OutsideChanges {
  const changes: OutsideChanges = { missing: [], touched: [], added: [] };
  const entries = readdirSync(vevaviRoot, { withFileTypes: true });
  const names = new Set(entries.map(({ name }) => name));
  // Some file systems take a name apart into letters and accents.
  const composedNames = new Map(entries.map(({ name }) => [name.normalize(), name]));
  const ownNames = new Set<string>();
  const ownFilesUnderOtherNames = new Set<number>();

  for (const card of cards) {
    const stored = withForwardSlashes(card.filePath);
    const filePath = names.has(stored) ? stored : (composedNames.get(stored.normalize()) ?? stored);
    ownNames.add(filePath);
    try {
      const path = locate(vevaviRoot, filePath);
      const status = lstatSync(path, { throwIfNoEntry: false });
      if (!status) changes.missing.push(card);
      else if (!status.isFile()) reportUnusable(filePath, 'It is not a regular file');
      else if (status.mtimeMs !== card.fileMtimeMs || status.size !== card.byteSize) {
        changes.touched.push({ card, filePath, path, mtimeMs: status.mtimeMs });
      }
      // Where letter case does not count, a file can be found by a name that the folder does not list.
      if (status && !names.has(filePath)) ownFilesUnderOtherNames.add(status.ino);
    } catch (error) {
      reportUnusable(filePath, error);
    }
  }

  for (const entry of entries) {
    const { name } = entry;
    if (!entry.isFile() || othersOwnName.test(name) || isTransientVevaviFile(name) || ownNames.has(name)) continue;
    const path = join(vevaviRoot, name);
    const status = lstatSync(path, { throwIfNoEntry: false });
    if (!status || ownFilesUnderOtherNames.has(status.ino)) continue;
    changes.added.push({ filePath: name, path, mtimeMs: status.mtimeMs });
  }
  changes.added.sort((left, right) => fileOrder.compare(left.filePath, right.filePath));
  return changes;
}

export interface RenamedFile<File> {
  card: VevaviCardFile;
  file: File;
}

/** A file keeps its content and its time under another name. What is left over has really gone, or is new. */
export function findRenamedFiles<File extends Pick<UnknownFile, 'mtimeMs'> & { contentHash: string }>(
  missing: readonly VevaviCardFile[],
  added: readonly File[],
): { renamed: RenamedFile<File>[]; missing: VevaviCardFile[]; added: File[] } {
  const keyOf = (contentHash: string | null, mtimeMs: number | null) => `${contentHash} ${mtimeMs}`;
  const cards = new Map(missing.map((card) => [keyOf(card.contentHash, card.fileMtimeMs), card]));
  const renamed = added.flatMap((file) => {
    const key = keyOf(file.contentHash, file.mtimeMs);
    const card = cards.get(key);
    // One file only: the others are copies.
    cards.delete(key);
    return card ? [{ card, file }] : [];
  });
  const found = new Set<unknown>(renamed.flatMap(({ card, file }) => [card, file]));
  return {
    renamed,
    missing: missing.filter((card) => !found.has(card)),
    added: added.filter((file) => !found.has(file)),
  };
}

/** The folder itself has been checked, so a plain name needs no look at every folder above it. */
function locate(vevaviRoot: string, filePath: string): string {
  const isPlainName = !filePath.includes('/') && !['', '.', '..'].includes(filePath);
  return isPlainName ? join(vevaviRoot, filePath) : resolveVevaviPath(vevaviRoot, filePath);
}
