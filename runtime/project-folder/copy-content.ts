import { randomUUID } from 'node:crypto';
import {
  type BigIntStats,
  chmodSync,
  closeSync,
  constants,
  copyFileSync,
  fchmodSync,
  fstatSync,
  ftruncateSync,
  linkSync,
  openSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { knownSha256, passOnSha256 } from '../../platform/known-content.js';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { flushFile, flushFileNow, flushTogether } from './flush-file.js';
import { noteName } from './flush-names.js';
import { placeFile } from './place-file.js';
import { openSource } from './project-files.js';
import { areCopiesReady, takeReadyCopy } from './ready-copies.js';
import { removeTemporaryFile } from './remove-temporary-file.js';

/** Where the file system can, both files share their blocks until one is changed: then a copy takes no time. */
const mode = constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE;

/**
 * Makes a new file that survives a power cut, and answers the state of it. Whatever is known of the content is known of the
 * copy, which nobody has to read for it.
 */
export function copyContent(source: string, target: string): BigIntStats {
  const opened = openSource(source);
  try {
    const before = fstatSync(opened.descriptor, { bigint: true });
    const sha256 = areCopiesReady() ? knownSha256(before) : undefined;
    const ready = sha256 === undefined ? undefined : takeReadyCopy(sha256, target);
    if (ready) return ready;
    copyFileSync(opened.path, target, mode);
    opened.confirm();
    openToReadersOfFolder(before, target);
    flushFileNow(target);
    noteName(target);
    const copy = statSync(target, { bigint: true });
    passOnIdentity(before, fstatSync(opened.descriptor, { bigint: true }), copy);
    return copy;
  } finally {
    opened.close();
  }
}

/** Makes a new file that survives a power cut, and answers the state of it. */
export function writeFlushedText(target: string, text: string): BigIntStats {
  const ready = areCopiesReady() ? takeReadyCopy(sha256Hex(text), target) : undefined;
  if (ready) return ready;
  writeFileSync(target, text, { flag: 'wx', flush: true });
  noteName(target);
  return statSync(target, { bigint: true });
}

/**
 * Copies a file that may be large, on the threads that Node has for files. Whoever relies on the copy flushes it. Answers the
 * state of the source.
 */
export async function copyContentAside(source: string, target: string): Promise<BigIntStats> {
  const opened = openSource(source);
  try {
    const before = fstatSync(opened.descriptor, { bigint: true });
    await copyFile(opened.path, target, mode);
    opened.confirm();
    openToReadersOfFolder(before, target);
    passOnIdentity(before, fstatSync(opened.descriptor, { bigint: true }), statSync(target, { bigint: true }));
    return before;
  } finally {
    opened.close();
  }
}

/** Gives a file that never changes a second name, which takes no room. False where the drives cannot do that. */
export function shareContent(source: string, target: string): boolean {
  try {
    linkSync(source, target);
  } catch {
    return false;
  }
  openToReadersOfFolder(statSync(target, { bigint: true }), target);
  return true;
}

/** A new file, with the rights of the one that it is a copy of. */
export interface NewFile {
  path: string;
  content: string | Uint8Array;
  source?: BigIntStats;
}

/**
 * Writes small files that survive a power cut, copies all into one folder. The flushes come last, because between them the
 * file system takes longer for each new name.
 */
export async function writeFlushedAside(newFiles: Iterable<NewFile>): Promise<void> {
  const opened: number[] = [];
  // In one folder, files that ask for the same rights are given the same.
  const given = new Map<number, number>();
  try {
    for (const { path, content, source } of newFiles) {
      const file = openSync(path, 'wx', source && rightsOf(source));
      opened.push(file);
      // Otherwise each file waits in memory for a flush of its own. What was emptied, ext4 begins to write as soon as somebody
      // closes it, so that the first flush brings all of them along.
      ftruncateSync(file);
      writeFileSync(file, content);
      if (process.platform === 'linux') closeSync(openSync(path, 'r'));
      if (!source) continue;
      const rights = rightsOf(source);
      if (!given.has(rights)) given.set(rights, fstatSync(file).mode & 0o777);
      if (given.get(rights) !== rights) keepRights(rights, file);
      openToReadersOfFolder(source, path);
    }
    await flushTogether(opened);
  } finally {
    for (const file of opened) closeSync(file);
  }
}

const rightsOf = ({ mode }: BigIntStats) => Number(mode & 0o777n);

/** Gives back what the mask of this process has withheld from a new file. */
function keepRights(rights: number, copy: number): void {
  try {
    fchmodSync(copy, rights);
  } catch {
    // Some network drives let nobody set them, and the content is what counts.
  }
}

/**
 * Copies a file over one that others may read at any time: they find the old one or the whole new one, also after a
 * power cut.
 */
export async function copyContentAtomic(source: string, target: string): Promise<void> {
  const temporaryPath = `${target}.tmp-${randomUUID()}`;
  try {
    await copyContentAside(source, temporaryPath);
    await flushFile(temporaryPath);
    placeFile(temporaryPath, target);
  } catch (error) {
    removeTemporaryFile(temporaryPath);
    throw error;
  }
}

/** Our own files are closed to other users, and copies inherit that. In a shared project folder everybody is to read them. */
function openToReadersOfFolder({ mode: sourceMode }: BigIntStats, target: string): void {
  if ((sourceMode & 0o777n) === 0o600n) chmodSync(target, statSync(dirname(target)).mode & 0o666);
}

function passOnIdentity(before: BigIntStats, after: BigIntStats, copy: BigIntStats): void {
  const isUnchanged = before.mtimeNs === after.mtimeNs && before.ctimeNs === after.ctimeNs;
  if (isUnchanged) passOnSha256(before, copy);
}
