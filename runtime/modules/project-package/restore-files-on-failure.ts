import { constants, copyFileSync, existsSync, linkSync, renameSync, rmSync } from 'node:fs';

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
  for (const { backup } of files) rmSync(backup, { force: true });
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
