/*
 * Tells whether a canvas folder holds no work, and takes a canvas folder out of its project,
 * either for good or into a trash folder inside the same project. Deletion and preservation share
 * one check, which throws for a misplaced directory or for something that is not a folder, and
 * yields nothing when the folder is already gone. The manifest marks a folder as a canvas, so both
 * get rid of it where the folder might stay behind.
 */
import { lstatSync, readdirSync, rmSync } from 'node:fs';
import { join, posix } from 'node:path';
import { numberedNames, safeVevaviDirectoryLeaf } from '../../../platform/file-names.js';
import { renameSync } from '../../../platform/rename.js';
import { makeFolder, noteName } from '../../project-folder/flush-names.js';
import {
  type PortableVevaviManifest,
  readPortableVevaviManifest,
  vevaviManifestFileName,
} from '../../project-folder/portable-manifests.js';
import { isVevaviDirectory } from '../../project-folder/project-folders.js';
import { resolveProjectEntry, resolveProjectPath, withForwardSlashes } from '../../project-folder/project-paths.js';
import type { VevaviWorkspace } from './project-workspace.js';
import type { WorkspaceVevaviDeletionFilesystem } from './workspace-deletion.js';

const trashDirectory = '.ambrel/trash/deleted-canvases';

export class NodeWorkspaceVevaviDeletionFilesystem implements WorkspaceVevaviDeletionFilesystem {
  /**
   * Any doubt counts as not empty: a missing folder, one file besides the manifest, or a manifest
   * that cannot be read. A canvas with a single node and no edges is not empty either.
   */
  isEmpty({ projectRoot, directory }: VevaviWorkspace): boolean {
    if (!isVevaviDirectory(directory)) return false;
    const path = resolveProjectEntry(projectRoot, directory);
    if (!lstatSync(path, { throwIfNoEntry: false })?.isDirectory()) return false;
    const entries = readdirSync(path);
    if (entries.length !== 1 || entries[0] !== vevaviManifestFileName) return false;
    const manifest = readManifest(projectRoot, directory);
    return manifest?.nodes.length === 0 && manifest.edges.length === 0;
  }

  delete(workspace: VevaviWorkspace): void {
    const path = requireFolder(workspace, {
      misplaced: 'Vevavi directory is invalid; deletion refused',
      notRegular: 'Vevavi path is not a regular directory eligible for deletion',
    });
    if (path === undefined) return;
    // First: if the rest cannot be removed, the next start must not take it for a canvas that got lost.
    rmSync(join(path, vevaviManifestFileName), { force: true });
    // Entries that are busy get three more tries, each after a longer wait.
    rmSync(path, { recursive: true, maxRetries: 3, retryDelay: 50 });
  }

  /**
   * Returns the new place relative to the project root, or undefined when there was no folder to
   * keep.
   */
  preserve(workspace: VevaviWorkspace): string | undefined {
    const path = requireFolder(workspace, {
      misplaced: 'Vevavi directory is invalid; retention refused',
      notRegular: 'Vevavi path is not a regular directory eligible for retention',
    });
    if (path === undefined) return undefined;
    try {
      return moveToTrash(path, workspace);
    } catch (error) {
      // The move may have failed after the rename, when nothing is left at the old path; `force`
      // keeps that from hiding the first error.
      rmSync(join(path, vevaviManifestFileName), { force: true });
      throw error;
    }
  }
}

/** The path of the canvas folder, if it is still there. The directory comes from the database of older builds too. */
function requireFolder(
  { projectRoot, directory }: VevaviWorkspace,
  messages: { misplaced: string; notRegular: string },
): string | undefined {
  if (!isVevaviDirectory(directory)) throw new Error(messages.misplaced);
  const path = resolveProjectEntry(projectRoot, directory);
  const status = lstatSync(path, { throwIfNoEntry: false });
  // A link to a folder is refused too, since lstat describes the link and not what it leads to.
  if (status && !status.isDirectory()) throw new Error(messages.notRegular);
  return status && path;
}

function moveToTrash(path: string, { projectRoot, directory }: VevaviWorkspace): string {
  makeFolder(resolveProjectPath(projectRoot, trashDirectory));
  // Only the last segment names the folder in the trash, so canvases deleted one after another may
  // want the same name.
  for (const name of numberedNames(safeVevaviDirectoryLeaf(posix.basename(withForwardSlashes(directory))))) {
    const target = `${trashDirectory}/${name}`;
    const targetPath = resolveProjectEntry(projectRoot, target);
    if (lstatSync(targetPath, { throwIfNoEntry: false })) continue;
    renameSync(path, targetPath);
    noteName(path);
    noteName(targetPath);
    return target;
  }
  throw new Error('Could not allocate a recoverable directory for the deleted Vevavi');
}

function readManifest(projectRoot: string, directory: string): PortableVevaviManifest | undefined {
  try {
    return readPortableVevaviManifest(projectRoot, directory);
  } catch {
    // What we cannot read may be worth keeping.
    return undefined;
  }
}
