import { randomUUID } from 'node:crypto';
import { type BigIntStats, existsSync, mkdirSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { rememberOwnSha256 } from '../../platform/known-content.js';
import { renameSync } from '../../platform/rename.js';
import { noteName } from './flush-names.js';
import { inPlaceOf } from './project-files.js';
import { canonicalProjectRoot, resolveProjectPath } from './project-paths.js';
import { removeTemporaryFile } from './remove-temporary-file.js';

/** The copies that are finished and flushed, by the SHA-256 of what they hold. */
const ready = new Map<string, string[]>();
/** Further names of files that never change, for copies that nobody changes either. */
const readyNames = new Map<string, string[]>();
/** All that this process has begun and nobody has taken. */
const ownCopies = new Set<string>();

/** The place for copies in the folder of the project. */
export function openCopiesFolder(projectRoot: string): string {
  const folder = folderOf(projectRoot);
  mkdirSync(folder, { recursive: true });
  return folder;
}

/** A name for a new copy. Whoever asks for it drops the copy in the end. */
export function beginCopy(folder: string): string {
  const copy = join(folder, randomUUID());
  ownCopies.add(copy);
  return copy;
}

export const offerCopy = (sha256: string, copy: string) => offer(ready, sha256, copy);
export const offerName = (sha256: string, name: string) => offer(readyNames, sha256, name);

function offer(copies: Map<string, string[]>, sha256: string, copy: string): void {
  const others = copies.get(sha256);
  if (others) others.push(copy);
  else copies.set(sha256, [copy]);
}

export const areCopiesReady = () => ready.size > 0;

/** Gives a copy with this content a name that is free, if one was made ahead, and answers the state of it. */
export function takeReadyCopy(
  sha256: string,
  target: string,
  { isNeverChanged = false } = {},
): BigIntStats | undefined {
  const copy = (isNeverChanged ? readyNames.get(sha256)?.pop() : undefined) ?? ready.get(sha256)?.pop();
  if (copy === undefined) return undefined;
  try {
    inPlaceOf(target, (place) => renameSync(copy, place));
  } catch {
    // Gone, or made for a project on another drive.
    return undefined;
  }
  noteName(target);
  ownCopies.delete(copy);
  const status = statSync(target, { bigint: true });
  rememberOwnSha256(status, sha256);
  return status;
}

/** Removes what nobody has taken. */
export function dropCopies(copies: readonly string[]): void {
  for (const copy of copies) if (ownCopies.delete(copy)) removeTemporaryFile(copy);
  for (const offered of [ready, readyNames]) {
    for (const [sha256, present] of offered) {
      const left = present.filter((path) => ownCopies.has(path));
      if (left.length > 0) offered.set(sha256, left);
      else offered.delete(sha256);
    }
  }
}

/** Removes what a process has left that ended on the way. */
export function clearCopies(projectRoot: string): void {
  const folder = folderOf(projectRoot);
  if (!existsSync(folder)) return;
  for (const name of readdirSync(folder)) {
    const path = join(folder, name);
    if (!ownCopies.has(path)) removeTemporaryFile(path);
  }
}

/** The project may come from somebody else. If this were a link, what it leads to would be deleted. */
function folderOf(projectRoot: string): string {
  return resolveProjectPath(canonicalProjectRoot(projectRoot), '.ambrel/copies');
}
