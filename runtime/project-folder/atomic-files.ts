import { randomUUID } from 'node:crypto';
import {
  type BigIntStats,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { largeFileBytes, passOnSha256 } from '../../platform/known-content.js';
import { copyContent } from './copy-content.js';
import { type FileContentIdentity, identifyFile } from './identify-file.js';
import { cutToBytes } from './project-names.js';

export type { FileContentIdentity } from './identify-file.js';

export function writeJsonAtomic(targetPath: string, value: unknown): void {
  writeTextAtomic(targetPath, `${JSON.stringify(value, null, 2)}\n`);
}

export function writeTextAtomic(targetPath: string, content: string): void {
  replaceFile(targetPath, (temporaryPath) => {
    // Flushed before the rename: after a power cut the name could otherwise stand for an empty file.
    writeFileSync(temporaryPath, content, { flag: 'wx', flush: true });
  });
}

/** Not flushed: media are large, and the source is still there. */
export function copyFileAtomic(sourcePath: string, targetPath: string): void {
  replaceFile(targetPath, (temporaryPath) => copyContent(sourcePath, temporaryPath));
}

/** Lets `write` make the whole file under another name first, so that readers find the old one or the new one. */
export function replaceFile(targetPath: string, write: (temporaryPath: string) => void): void {
  mkdirSync(dirname(targetPath), { recursive: true });
  const temporaryPath = temporarySibling(targetPath);
  try {
    write(temporaryPath);
    const written = statSync(temporaryPath, { bigint: true });
    renameSync(temporaryPath, targetPath);
    keepIdentity(written, targetPath);
  } catch (error) {
    removeTemporaryFile(temporaryPath);
    throw error;
  }
}

/** Gives a finished file its name, unless another one has it: then it answers false. */
export function placeNewFile(temporaryPath: string, targetPath: string): boolean {
  const before = statSync(temporaryPath, { bigint: true });
  try {
    // Unlike a rename, a link never replaces.
    linkSync(temporaryPath, targetPath);
    removeTemporaryFile(temporaryPath);
  } catch {
    // Taken, or a drive without links, on which there is nothing better than to look first.
    if (lstatSync(targetPath, { throwIfNoEntry: false })) return false;
    renameSync(temporaryPath, targetPath);
  }
  keepIdentity(before, targetPath);
  return true;
}

/** What is known of a large file's content stays known under its new name. */
function keepIdentity(before: BigIntStats, newPath: string): void {
  if (before.size >= largeFileBytes) passOnSha256(before, statSync(newPath, { bigint: true }));
}

function temporarySibling(targetPath: string): string {
  // A name may have 255 bytes, and ours adds 41 to that of the target.
  return join(dirname(targetPath), `${cutToBytes(basename(targetPath), 214)}.tmp-${randomUUID()}`);
}

/** On the way out of a failure, which is the one that the caller must hear of. */
export function removeTemporaryFile(temporaryPath: string): void {
  try {
    rmSync(temporaryPath, { force: true });
  } catch {
    // The folder became unwritable or its drive is gone; nobody reads a file of this name.
  }
}

const temporaryName = /\.tmp-[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}(?:-journal)?$/;

/**
 * Those that a process left in the folder when it ended while it wrote. Nobody else may be writing there now, but to the
 * path that is kept.
 */
export function removeTemporaryFiles(folder: string, keptPath?: string): void {
  if (!existsSync(folder)) return;
  for (const name of readdirSync(folder)) {
    const path = join(folder, name);
    if (temporaryName.test(name) && path !== keptPath) removeTemporaryFile(path);
  }
}

/** Follows links. */
export function fileContentIdentity(filePath: string): FileContentIdentity {
  return identifyFile(filePath, nodeContentMessages, { followLinks: true });
}

const nodeContentMessages = {
  notRegular: 'Node content is not a regular file',
  cutShort: 'Node content read was incomplete',
};
