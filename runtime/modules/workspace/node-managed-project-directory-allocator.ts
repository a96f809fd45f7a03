import { existsSync, mkdirSync, readdirSync, realpathSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { numberedNames, safeProjectDirectoryLeaf } from '../../../platform/file-names.js';
import type { ProjectFolderInput } from '../../../shared/contracts/workspace.js';
import type { ManagedProjectDirectoryAllocator } from './workspace-vevavi-path-operations.js';

/** Gives each new project a folder of its own below one root. A folder that exists is never taken, not even an empty one. */
export class NodeManagedProjectDirectoryAllocator implements ManagedProjectDirectoryAllocator {
  readonly #root: string;

  constructor(managedProjectsRoot: string) {
    this.#root = resolve(managedProjectsRoot);
  }

  allocate(
    projectName: string,
    announce: (path: string) => void,
  ): { folder: ProjectFolderInput; rollbackIfEmpty(): boolean } {
    mkdirSync(this.#root, { recursive: true });
    const root = realpathSync.native(this.#root);
    for (const name of numberedNames(safeProjectDirectoryLeaf(projectName))) {
      const path = join(root, name);
      if (existsSync(path)) continue;
      announce(path);
      if (createFolder(path)) return { folder: { path, name }, rollbackIfEmpty: once(() => removeIfEmpty(path)) };
    }
    throw new Error('Could not allocate a unique Project workspace directory');
  }

  removeAbandoned(path: string): void {
    if (existsSync(path)) removeIfEmpty(path);
  }
}

/** False when something has the name already. */
function createFolder(path: string): boolean {
  try {
    mkdirSync(path);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false;
    throw error;
  }
}

/** Folders within folders are as good as empty. */
function removeIfEmpty(path: string): boolean {
  const entries = readdirSync(path, { recursive: true, withFileTypes: true });
  if (!entries.every((entry) => entry.isDirectory())) return false;
  rmSync(path, { recursive: true });
  return true;
}

/** Later somebody else may have a folder of the same name. */
function once(remove: () => boolean): () => boolean {
  let isDone = false;
  return () => {
    if (isDone) return false;
    isDone = true;
    return remove();
  };
}
