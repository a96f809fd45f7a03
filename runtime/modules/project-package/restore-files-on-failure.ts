import { close, constants, copyFileSync, existsSync, linkSync, lstatSync, openSync, rmSync } from 'node:fs';
import { renameSync } from '../../../platform/rename.js';

interface KeptFile {
  path: string;
  backup: string;
  isNew: boolean;
}

/**
 * Runs a writer that replaces these files one after the other, each by a new one. When it fails they are all as they
 * were: files that belong together must not come from two writings.
 */
export function restoreFilesOnFailure(paths: readonly string[], write: () => void): void {
  const files = paths.map((path): KeptFile => ({ path, backup: `${path}.previous`, isNew: !existsSync(path) }));
  try {
    for (const file of files) keep(file);
    write();
  } catch (error) {
    for (const file of files) restore(file);
    throw error;
  }
  for (const { backup, isNew } of files) if (!isNew) removeQuickly(backup);
}

function keep({ path, backup, isNew }: KeptFile): void {
  // A crash may have left one.
  rmSync(backup, { force: true });
  if (isNew) return;
  try {
    // A second name costs nothing, however large the file is.
    linkSync(path, backup);
  } catch {
    // Some drives know no second names.
    if (isFile(path)) copyFileSync(path, backup, constants.COPYFILE_FICLONE);
  }
}

/** The larger a file, the longer it takes to go. One that is open loses its name alone, and another thread closes it. */
function removeQuickly(path: string): void {
  // On Windows an open file may keep its name.
  const descriptor = process.platform !== 'win32' && isFile(path) ? openSync(path, 'r') : undefined;
  rmSync(path, { force: true });
  if (descriptor !== undefined) close(descriptor, () => {});
}

/** Anything can stand in a folder that comes from elsewhere, and whoever opens a named pipe waits for ever. */
const isFile = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isFile() === true;

function restore({ path, backup, isNew }: KeptFile): void {
  try {
    if (isNew) rmSync(path, { force: true });
    else if (existsSync(backup)) renameSync(backup, path);
    // Still there when both names stood for one file.
    rmSync(backup, { force: true });
  } catch {
    // As when the drive was taken away. The caller has to hear of that, and the revisions tell readers that the files do
    // not belong together.
  }
}
