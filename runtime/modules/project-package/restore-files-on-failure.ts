import { close, constants, copyFileSync, existsSync, linkSync, openSync, renameSync, rmSync } from 'node:fs';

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
    copyFileSync(path, backup, constants.COPYFILE_FICLONE);
  }
}

/** The larger a file, the longer it takes to go. One that is open loses its name alone, and another thread closes it. */
function removeQuickly(path: string): void {
  // There, an open file may keep its name.
  const descriptor = process.platform === 'win32' ? undefined : openSync(path, 'r');
  rmSync(path, { force: true });
  if (descriptor !== undefined) close(descriptor, () => {});
}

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
