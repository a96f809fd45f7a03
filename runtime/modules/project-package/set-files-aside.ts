import { lstatSync } from 'node:fs';
import { dirname } from 'node:path';
import { renameSync } from '../../../platform/rename.js';
import { makeFolder } from '../../project-folder/flush-names.js';
import { resolveProjectEntry, resolveProjectPath } from '../../project-folder/project-paths.js';

/**
 * Moves what stands at these places of `.ambrel` into another folder, so that nothing is written over it. It may be no file
 * at all. Gives the function that puts everything back.
 */
export function setFilesAside(projectRoot: string, paths: readonly string[], folder: string): () => void {
  const moved: { from: string; to: string }[] = [];
  const putBack = () => {
    for (const { from, to } of moved.splice(0)) renameSync(to, from);
  };
  try {
    for (const path of paths) {
      const from = resolveProjectEntry(projectRoot, path);
      if (!lstatSync(from, { throwIfNoEntry: false })) continue;
      const to = resolveProjectPath(projectRoot, `${folder}/${path.replace('.ambrel/', '')}`);
      makeFolder(dirname(to));
      renameSync(from, to);
      moved.push({ from, to });
    }
  } catch (error) {
    putBack();
    throw error;
  }
  return putBack;
}
