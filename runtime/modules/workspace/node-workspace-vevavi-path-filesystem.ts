/*
 * Chooses folder names for canvases and carries the renaming of a folder to its end, or back. A
 * plan fixes the target and a staging path; finishing and compensating then look at which of
 * source, target and staging exist, and go on from what they find. Nothing is remembered between
 * calls, so an interrupted move can be taken up again from the operation and the disk alone.
 */
import { lstatSync, readdirSync, realpathSync, rmSync, type Stats } from 'node:fs';
import { posix } from 'node:path';
import { safePathComponent, safeVevaviDirectoryLeaf } from '../../../platform/file-names.js';
import { sameNativePath } from '../../../platform/native-path.js';
import { renameSync } from '../../../platform/rename.js';
import { noteName } from '../../project-folder/flush-names.js';
import { readPortableVevaviManifest, vevaviManifestFileName } from '../../project-folder/portable-manifests.js';
import {
  availableVevaviDirectory,
  stableVevaviDirectory,
  vevaviesFolder,
} from '../../project-folder/project-folders.js';
import { resolveProjectEntry, resolveProjectPath, withForwardSlashes } from '../../project-folder/project-paths.js';
import type {
  WorkspaceVevaviPathFilesystem,
  WorkspaceVevaviPathOperation,
  WorkspaceVevaviPathPlan,
  WorkspaceVevaviPathRecord,
} from './workspace-vevavi-path-operations.js';

export class NodeWorkspaceVevaviPathFilesystem implements WorkspaceVevaviPathFilesystem {
  allocate(input: Parameters<WorkspaceVevaviPathFilesystem['allocate']>[0]): { directory: string; title: string } {
    const directory = stableVevaviDirectory(input);
    // The title follows the folder, not the input, because the name may have been changed to make
    // it fit or unique.
    return { directory, title: posix.basename(directory) };
  }

  isReadableDirectory({ directory, title }: WorkspaceVevaviPathRecord): boolean {
    // Exactly two segments are accepted: with one, `leaf` is undefined and matches no title, and a
    // third lands in `others`.
    const [parent, leaf, ...others] = withForwardSlashes(directory).split('/');
    if (parent !== vevaviesFolder || others.length > 0) return false;
    // The title was taken from the folder. Making it safe again may change it, as with "CON.txt-".
    // Earlier versions allowed fewer marks in the names of folders.
    return [title, safeVevaviDirectoryLeaf(title), safePathComponent(title, 'Vevavi')].includes(leaf!);
  }

  plan(input: Parameters<WorkspaceVevaviPathFilesystem['plan']>[0]): WorkspaceVevaviPathPlan {
    const targetDirectory = availableVevaviDirectory({
      projectRoot: input.projectRoot,
      title: input.targetTitle,
      currentDirectory: input.currentDirectory,
      reservedDirectories: input.occupiedDirectories,
    });
    // The operation's id in the staging name keeps two renamings from sharing a path.
    return {
      targetDirectory,
      stagingDirectory: `${vevaviesFolder}/.ambrel-rename-${input.operationId}`,
      targetTitle: posix.basename(targetDirectory),
    };
  }

  finishMove(projectRoot: string, operation: WorkspaceVevaviPathOperation): void {
    const { source, target, staging } = locate(projectRoot, operation);
    if (isStandIn(projectRoot, operation)) rmSync(source, { recursive: true });
    if (statusOf(source)) {
      moveFolder(source, target, staging);
    } else if (statusOf(target)) {
      // The move was done before, so it is enough that a real folder is there.
      requireFolder(target, 'Vevavi target path is not a regular directory; rename refused');
    } else if (staging !== undefined && statusOf(staging)) {
      // An earlier run stopped between the two renames of moveFolder, and only the second is left
      // to do.
      moveFolder(staging, target);
    } else {
      throw new Error('Neither the Vevavi source nor target directory exists');
    }
  }

  /**
   * Does nothing when the folder never left the source, or when none of the three paths exists.
   */
  compensateMove(projectRoot: string, operation: WorkspaceVevaviPathOperation): void {
    const { source, target, staging } = locate(projectRoot, operation);
    // Where letter case is ignored, `Cats` and `cats` both exist as one folder, which must still
    // get its old spelling back. Two different folders are left alone.
    const isMoved = statusOf(target) && (!statusOf(source) || (source !== target && isSameFolder(source, target)));
    if (isMoved) moveFolder(target, source, staging);
    else if (staging !== undefined && statusOf(staging) && !statusOf(source)) moveFolder(staging, source);
  }
}

function locate(
  projectRoot: string,
  { sourceDirectory, targetDirectory, stagingDirectory }: WorkspaceVevaviPathOperation,
): { source: string; target: string; staging?: string } {
  return {
    source: resolveProjectEntry(projectRoot, sourceDirectory),
    target: resolveProjectEntry(projectRoot, targetDirectory),
    ...(stagingDirectory !== undefined && { staging: resolveProjectEntry(projectRoot, stagingDirectory) }),
  };
}

/**
 * Tells a folder that was made anew. While a renaming waits to be finished, whoever opens the canvas makes its old
 * folder again, without the files. The real one lies further on its way.
 */
function isStandIn(projectRoot: string, operation: WorkspaceVevaviPathOperation): boolean {
  const { source } = locate(projectRoot, operation);
  const hasFiles =
    !statusOf(source)?.isDirectory() || readdirSync(source).some((name) => name !== vevaviManifestFileName);
  if (hasFiles) return false;
  return [operation.targetDirectory, operation.stagingDirectory].some((directory) => {
    try {
      const isOfVevavi = readPortableVevaviManifest(projectRoot, directory!).id === operation.vevaviId;
      return isOfVevavi && !isSameFolder(source, resolveProjectPath(projectRoot, directory!));
    } catch {
      // Missing, or no folder of a canvas.
      return false;
    }
  });
}

/** The staging path serves a change of letter case alone, where the target is the source under another name. */
function moveFolder(source: string, target: string, staging?: string): void {
  noteName(source);
  noteName(target);
  if (source === target) return;
  requireFolder(source, 'Vevavi source path is not a regular directory; rename refused');
  if (!statusOf(target)) {
    renameSync(source, target);
    return;
  }
  if (!isSameFolder(source, target)) throw new Error('Vevavi target directory is already occupied');
  if (staging === undefined) {
    renameSync(source, target);
    return;
  }
  // A leftover at the staging path may hold a canvas, so it is not overwritten.
  if (statusOf(staging)) throw new Error('Vevavi rename staging directory is already occupied');
  // `cats` goes to staging and from there to `Cats`. After a stop in between, finishMove and
  // compensateMove find the folder at the staging path.
  renameSync(source, staging);
  renameSync(staging, target);
}

function statusOf(path: string): Stats | undefined {
  return lstatSync(path, { throwIfNoEntry: false });
}

function requireFolder(path: string, message: string): void {
  if (!statusOf(path)?.isDirectory()) throw new Error(message);
}

/**
 * Real paths are compared because links or letter case can give one folder two spellings. A path
 * that does not exist makes this throw.
 */
function isSameFolder(left: string, right: string): boolean {
  return sameNativePath(realpathSync.native(left), realpathSync.native(right));
}
