import { canonicalProjectRoot } from '../../project-folder/project-paths.js';

/**
 * Fails while the folder of a project is away, as with a drive that is not connected. Whoever goes on would make it
 * anew, and in an empty folder all files of the project count as deleted.
 */
export function requireProjectFolder(projectRoot: string): void {
  canonicalProjectRoot(projectRoot);
}
