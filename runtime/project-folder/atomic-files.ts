import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { cutToBytes } from '../../platform/file-names.js';
import { copyContent } from './copy-content.js';
import { makeFolder } from './flush-names.js';
import { type FileContentIdentity, identifyFile } from './identify-file.js';
import { placeFile } from './place-file.js';
import { inPlaceOf } from './project-files.js';
import { removeTemporaryFile } from './remove-temporary-file.js';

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

export function copyFileAtomic(sourcePath: string, targetPath: string): void {
  replaceFile(targetPath, (temporaryPath) => copyContent(sourcePath, temporaryPath));
}

/** Lets `write` make the whole file under another name first, so that readers find the old one or the new one. */
export function replaceFile(targetPath: string, write: (temporaryPath: string) => void): void {
  makeFolder(dirname(targetPath));
  inPlaceOf(targetPath, (target) => {
    const temporaryPath = temporarySibling(target);
    try {
      write(temporaryPath);
      placeFile(temporaryPath, target);
    } catch (error) {
      removeTemporaryFile(temporaryPath);
      throw error;
    }
  });
}

function temporarySibling(targetPath: string): string {
  // A name may have 255 bytes, and ours adds 41 to that of the target.
  return join(dirname(targetPath), `${cutToBytes(basename(targetPath), 214)}.tmp-${randomUUID()}`);
}

const temporaryName = /\.tmp-[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}(?:-journal)?$/;

/**
 * Removes files that a process left in the folder when it ended while it wrote. Nobody else may be writing there now,
 * but to the path that is kept.
 */
export function removeTemporaryFiles(folder: string, keptPath?: string): void {
  if (!existsSync(folder)) return;
  for (const name of readdirSync(folder)) {
    const path = join(folder, name);
    if (temporaryName.test(name) && path !== keptPath) removeTemporaryFile(path);
  }
}

/** Follows links, but none in a project. */
export function fileContentIdentity(filePath: string): FileContentIdentity {
  return identifyFile(filePath, nodeContentMessages, { followLinks: true });
}

const nodeContentMessages = {
  notRegular: 'Node content is not a regular file',
  cutShort: 'Node content read was incomplete',
};
