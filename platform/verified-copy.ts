/*
 * Copies single files and folder trees with synchronous calls, and counts a copy as done only once
 * source and target give the same SHA-256 digest. Trees come from `walkTree`, which yields a
 * folder before its content, so parents exist when their children are written. Failures are
 * thrown: a staging copy that has begun then removes its folder, while a merge keeps what it has
 * already added.
 */
import { constants, copyFileSync, existsSync, lstatSync, mkdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { assertRealDirectory, verifiedFileDigest, walkTree } from './verified-tree.js';

/** Copies into a folder that is plainly not in use yet, and leaves nothing behind on a failure. Gives the number of files. */
export function copyVerifiedDirectory(source: string, target: string): number {
  assertRealDirectory(source);
  if (!/\.(?:staging|migrating)$/.test(target)) {
    throw new Error(`Large structure migration rejects a non-staging target: ${target}`);
  }
  // Stands before the `try`, since the clean-up there deletes the whole target and would take a
  // folder that this call did not make.
  if (existsSync(target)) throw new Error(`Large structure migration staging already exists: ${target}`);
  try {
    mkdirSync(target, { recursive: true });
    let copied = 0;
    for (const { kind, path, locator } of walkTree(source)) {
      const copy = join(target, locator);
      if (kind === 'directory') {
        mkdirSync(copy);
      } else {
        copyAndCompare(path, copy, 'Large structure migration copy verification failed');
        copied += 1;
      }
    }
    return copied;
  } catch (error) {
    rmSync(target, { recursive: true, force: true });
    throw error;
  }
}

export function copyVerifiedFile(source: string, target: string, overwrite = false): void {
  if (!isRealFile(source)) throw new Error(`Large structure migration source file is invalid: ${source}`);
  mkdirSync(dirname(target), { recursive: true });
  copyAndCompare(source, target, 'Large structure migration file copy verification failed', overwrite);
}

/** Adds what the target lacks; a file that both have must be the same. Gives the number of files copied. */
export function mergeVerifiedDirectory(source: string, target: string): number {
  assertRealDirectory(source);
  assertRealDirectory(target);
  let copied = 0;
  for (const { kind, path, locator } of walkTree(source)) {
    const counterpart = join(target, locator);
    // `existsSync` would follow a link and miss one that leads nowhere; `lstatSync` sees the link
    // itself, so it is refused below instead of being taken for a gap.
    const exists = lstatSync(counterpart, { throwIfNoEntry: false }) !== undefined;
    if (kind === 'directory') {
      if (!exists) mkdirSync(counterpart);
      assertRealDirectory(counterpart);
    } else if (!exists) {
      copyVerifiedFile(path, counterpart);
      copied += 1;
    } else if (!isRealFile(counterpart) || verifiedFileDigest(path) !== verifiedFileDigest(counterpart)) {
      throw new Error(`Large structure migration source conflict: ${counterpart}`);
    }
  }
  return copied;
}

function copyAndCompare(source: string, target: string, message: string, overwrite = false): void {
  // Unless overwriting is asked for, the copy fails on a target that exists, even one that
  // appeared after the caller looked.
  copyFileSync(source, target, overwrite ? 0 : constants.COPYFILE_EXCL);
  if (verifiedFileDigest(source) !== verifiedFileDigest(target)) throw new Error(`${message}: ${source}`);
}

/**
 * False for a missing path and for a link, even one to a file.
 */
function isRealFile(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isFile() ?? false;
}
