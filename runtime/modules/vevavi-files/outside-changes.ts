import { existsSync, lstatSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { resolveVevaviPath, withForwardSlashes } from '../../project-folder/project-paths.js';
import { isTransientVevaviFile } from './recover-vevavi-file-backups.js';
import type { VevaviCardFile } from './vevavi-file-hosts.js';

/** A file whose content has to be looked at. */
export interface UnknownFile {
  /** The path of the file in the folder of the canvas. */
  filePath: string;
  path: string;
  mtimeMs: number;
}

export interface OutsideChanges {
  /** Cards whose file has the same letters under other codes, as archives made on a Mac have them. */
  respelled: { card: VevaviCardFile; filePath: string }[];
  /** Cards without their file. */
  missing: VevaviCardFile[];
  /** Paths at which a card has its file, and a link, a pipe or a folder stands instead. */
  noFiles: string[];
  /** Files whose time or size is no longer the one that we saw last. */
  touched: (UnknownFile & { card: VevaviCardFile })[];
  /** No card has them. */
  added: UnknownFile[];
}

export interface ScanListener {
  /** Hears of the files that are as the canvas knows them. */
  see(path: string, size: number): void;
  reportUnusable(filePath: string, reason: unknown): void;
}

/** What other programs leave in a folder only until they have written, fetched or closed a file. */
const passingFile = /^~\$|~$|\.(?:tmp|temp|part|partial|crdownload|download|swp)$/i;

/** "Shot 2" comes before "Shot 10", as in file managers. */
const { compare: compareNames } = new Intl.Collator(undefined, { numeric: true });

/**
 * Compares the cards of a canvas with its folder, by names, times and sizes alone: most reads of a canvas find thousands
 * of files as they were. What cannot be the file of a card is reported and left out.
 */
export function findOutsideChanges(
  vevaviRoot: string,
  cards: readonly VevaviCardFile[],
  { see, reportUnusable }: ScanListener,
): OutsideChanges {
  const changes: OutsideChanges = { respelled: [], missing: [], noFiles: [], touched: [], added: [] };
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
    // Where both names lead to the file, the card keeps its own.
    if (filePath !== stored && !existsSync(join(vevaviRoot, stored))) changes.respelled.push({ card, filePath });
    try {
      const path = locate(vevaviRoot, filePath);
      const status = lstatSync(path, { throwIfNoEntry: false });
      if (!status) changes.missing.push(card);
      else if (!status.isFile()) changes.noFiles.push(filePath);
      else if (!isTimeOf(card, status.mtimeMs) || status.size !== card.byteSize) {
        changes.touched.push({ card, filePath, path, mtimeMs: status.mtimeMs });
      } else see(path, status.size);
      // Where letter case does not count, a file can be found by a name that the folder does not list.
      if (status && !names.has(filePath)) ownFilesUnderOtherNames.add(status.ino);
    } catch (error) {
      reportUnusable(filePath, error);
    }
  }

  for (const entry of entries) {
    const { name } = entry;
    const isPassing = isTransientVevaviFile(name) || passingFile.test(name);
    if (!entry.isFile() || name.startsWith('.') || isPassing || ownNames.has(name)) continue;
    const path = join(vevaviRoot, name);
    const status = lstatSync(path, { throwIfNoEntry: false });
    if (!status || ownFilesUnderOtherNames.has(status.ino)) continue;
    changes.added.push({ filePath: name, path, mtimeMs: status.mtimeMs });
  }
  changes.added.sort((one, other) => compareNames(one.filePath, other.filePath));
  return changes;
}

/** Programs that copy a folder keep its times only nearly; and the system's own clock of files is coarser than this. */
function isTimeOf({ fileMtimeMs }: VevaviCardFile, mtimeMs: number): boolean {
  return fileMtimeMs !== null && Math.abs(fileMtimeMs - mtimeMs) < 1;
}

/** The folder itself has been checked, so a plain name needs no look at every folder above it. */
function locate(vevaviRoot: string, filePath: string): string {
  const isPlainName = !filePath.includes('/') && !['', '.', '..'].includes(filePath);
  return isPlainName ? join(vevaviRoot, filePath) : resolveVevaviPath(vevaviRoot, filePath);
}
