import { fsyncSync, mkdirSync, openSync, statfsSync, statSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { folderOf } from '../../platform/open-in-place.js';
import { withOpenFile } from './identify-file.js';

/** Folders in which names have changed since the last flush, the latest one last. */
const changed = new Set<string>();
/** The folders made since then, each with the one above it that was there before, which is on the same drive. */
const placeOf = new Map<string, string>();

/**
 * Call it when a file has got or lost this name. What the file holds may be flushed: until its folder is, too, a power cut
 * can take the name back.
 */
export function noteName(path: string): void {
  const folder = folderOf(path);
  changed.delete(folder);
  changed.add(folder);
}

/** Makes the folder with those above it, whose names count as well. */
export function makeFolder(path: string): void {
  const first = mkdirSync(path, { recursive: true });
  if (first === undefined) return;
  const made: string[] = [];
  let above = resolve(path);
  while (above.length >= first.length && above !== dirname(above)) {
    made.unshift(above);
    above = dirname(above);
  }
  const place = placeOf.get(above) ?? above;
  for (const folder of made) {
    noteName(folder);
    placeOf.set(folder, place);
  }
}

/**
 * Flushes names before the database commits what relies on them. Each folder is flushed once, however many names it
 * got.
 */
export function flushNames(): void {
  const folders = [...changed].toReversed().map((folder) => ({ folder, place: placeOf.get(folder) ?? folder }));
  changed.clear();
  placeOf.clear();
  // Windows opens no folders, and keeps a log of names itself.
  if (process.platform === 'win32') return;
  const flushedDrives = new Set<number>();
  const flushedPlaces = new Set<string>();
  for (const { folder, place } of folders) {
    if (!flushedPlaces.has(place) && flushFolder(folder, flushedDrives)) flushedPlaces.add(place);
  }
}

/** Answers whether the names in all folders of its drive are flushed now. */
function flushFolder(path: string, flushedDrives: Set<number>): boolean {
  try {
    const { dev } = statSync(path);
    if (flushedDrives.has(dev)) return true;
    withOpenFile(openSync(path, 'r'), fsyncSync);
    if (!keepsOrder.has(statfsSync(path).type)) return false;
    flushedDrives.add(dev);
    return true;
  } catch (error) {
    // Gone again, or on a drive that flushes no folders.
    if (!passedOver.has(String((error as NodeJS.ErrnoException).code))) throw error;
    return false;
  }
}

/**
 * ext4 and XFS have one journal for the names of all folders: the latest brings the earlier ones along. A paste makes
 * hundreds of folders, and to flush each would take as long as the copies.
 */
const keepsOrder: ReadonlySet<number> = new Set([0xef53, 0x58465342]);

const passedOver: ReadonlySet<string> = new Set(['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM', 'EINVAL', 'ENOTSUP']);
