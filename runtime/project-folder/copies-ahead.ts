import { randomUUID } from 'node:crypto';
import { type BigIntStats, constants, existsSync, readdirSync, renameSync } from 'node:fs';
import { copyFile, mkdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { knownSha256, largeFileBytes, passOnSha256 } from '../../platform/known-content.js';
import { readFileIdentity } from './identify-file.js';
import { canonicalProjectRoot } from './project-paths.js';
import { removeTemporaryFile } from './remove-temporary-file.js';

/** Finished copies in the folders of projects, by the SHA-256 of what they hold. */
const ready = new Map<string, string[]>();
/** All that this process has begun, finished or not. */
const ownCopies = new Set<string>();

export interface CopiesAheadInput {
  files: readonly string[];
  /** Into which the work copies them. */
  projectRoot: string;
  /** How often it copies each file. */
  copiesOfEach: number;
}

/**
 * For work that copies files within one synchronous step, as every change of a canvas does. Large ones are read and copied
 * before, while others get their turn. `copyContent` then only gives the copies their names.
 */
export async function withCopiesAhead<T>(input: CopiesAheadInput, work: () => T): Promise<T> {
  const copies: string[] = [];
  try {
    for (const file of input.files) await copyAhead(file, input, copies);
    return work();
  } finally {
    for (const copy of copies) {
      removeTemporaryFile(copy);
      ownCopies.delete(copy);
    }
    for (const [sha256, paths] of ready) {
      const left = paths.filter((path) => !copies.includes(path));
      if (left.length > 0) ready.set(sha256, left);
      else ready.delete(sha256);
    }
  }
}

async function copyAhead(file: string, { projectRoot, copiesOfEach }: CopiesAheadInput, copies: string[]) {
  const before = await stat(file, { bigint: true });
  if (!before.isFile() || before.size < largeFileBytes) return;
  const { contentHash } = await readFileIdentity(file, messages);
  const folder = join(canonicalProjectRoot(projectRoot), '.ambrel', 'copies');
  await mkdir(folder, { recursive: true });
  clearFolder(folder);
  for (let index = 0; index < copiesOfEach; index++) {
    const copy = join(folder, randomUUID());
    copies.push(copy);
    ownCopies.add(copy);
    // Here a copy takes no time, so none is needed ahead.
    if (await canShareBlocks(file, copy)) return;
    await copyFile(file, copy, constants.COPYFILE_EXCL);
    passOnSha256(before, await stat(copy, { bigint: true }));
    ready.set(contentHash, [...(ready.get(contentHash) ?? []), copy]);
  }
}

const messages = { notRegular: 'File is not a regular file', cutShort: 'File changed while it was read' };

async function canShareBlocks(file: string, copy: string): Promise<boolean> {
  try {
    await copyFile(file, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE_FORCE);
    return true;
  } catch {
    removeTemporaryFile(copy);
    return false;
  }
}

/** What a process left that ended on the way. */
function clearFolder(folder: string): void {
  for (const name of readdirSync(folder)) {
    const path = join(folder, name);
    if (!ownCopies.has(path)) removeTemporaryFile(path);
  }
}

/** Gives a copy of the file its name, if one was made ahead. */
export function takeReadyCopy(source: BigIntStats, target: string): boolean {
  const sha256 = source.size < largeFileBytes ? undefined : knownSha256(source);
  const copy = sha256 && ready.get(sha256)?.pop();
  if (!copy || existsSync(target)) return false;
  try {
    renameSync(copy, target);
    return true;
  } catch {
    // Gone, or made for a project on another drive.
    return false;
  }
}
