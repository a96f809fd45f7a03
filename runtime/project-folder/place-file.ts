import { type BigIntStats, linkSync, lstatSync, statSync } from 'node:fs';
import { knownSha256, passOnSha256 } from '../../platform/known-content.js';
import { renameSync } from '../../platform/rename.js';
import { noteName } from './flush-names.js';
import { removeTemporaryFile } from './remove-temporary-file.js';

/** Gives a finished file its name, in place of whatever has it. */
export function placeFile(temporaryPath: string, targetPath: string): void {
  const finished = statSync(temporaryPath, { bigint: true });
  renameSync(temporaryPath, targetPath);
  noteName(targetPath);
  keepIdentity(finished, targetPath);
}

/** Places a file unless another one has the name: then it answers false. */
export function placeNewFile(temporaryPath: string, targetPath: string): boolean {
  const finished = statSync(temporaryPath, { bigint: true });
  try {
    // Unlike a rename, a link never replaces.
    linkSync(temporaryPath, targetPath);
    removeTemporaryFile(temporaryPath);
  } catch {
    // Taken, or a drive without links, on which there is nothing better than to look first.
    if (lstatSync(targetPath, { throwIfNoEntry: false })) return false;
    renameSync(temporaryPath, targetPath);
  }
  noteName(targetPath);
  keepIdentity(finished, targetPath);
  return true;
}

/** What is known of a file's content stays known under its new name. */
function keepIdentity(finished: BigIntStats, path: string): void {
  if (knownSha256(finished) !== undefined) passOnSha256(finished, statSync(path, { bigint: true }));
}
