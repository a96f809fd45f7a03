import { lstatSync, realpathSync, type Stats } from 'node:fs';
import { resolve } from 'node:path';
import { isNativePathInside } from '../../../platform/native-path.js';
import { withForwardSlashes } from '../../project-folder/project-paths.js';

/** The path of a project file as we store and send it. */
export function normalizeProjectFilePath(path: string): string {
  const normalized = withForwardSlashes(path);
  const isPlain = normalized.split('/').every((segment) => !['', '.', '..'].includes(segment));
  if (!isPlain || normalized.includes('\0')) throw new Error('Project file must use a normalized relative path');
  return normalized;
}

/**
 * The file at a normalized path. Folders on the way may be links as long as they stay in the project; the file itself may
 * not, since others can point it elsewhere after we have looked.
 */
export function findProjectFile(canonicalRoot: string, path: string): { canonicalPath: string; size: number } {
  const target = resolve(canonicalRoot, path);
  // On Windows, a drive letter leads elsewhere.
  if (!isInside(canonicalRoot, target)) throw new Error('Project file escapes the working directory boundary');
  const status = ownStatus(target);
  if (!status.isFile()) throw new Error('Project file is not a regular file');
  const canonicalPath = realpathSync.native(target);
  if (!isInside(canonicalRoot, canonicalPath)) {
    throw new Error('Project file escapes the working directory through a symbolic link');
  }
  return { canonicalPath, size: status.size };
}

function isInside(root: string, path: string): boolean {
  return isNativePathInside(root, path, { allowRoot: false });
}

function ownStatus(path: string): Stats {
  try {
    return lstatSync(path);
  } catch (cause) {
    throw new Error('Project file does not exist', { cause });
  }
}
