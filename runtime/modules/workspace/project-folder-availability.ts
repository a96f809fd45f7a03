import { existsSync } from 'node:fs';

/**
 * False while the drive of a project is not connected. Nothing may make the folder anew then: in an empty one, every
 * file of the project would count as deleted.
 */
export function isProjectFolderAvailable(projectRoot: string): boolean {
  return existsSync(projectRoot);
}

export function requireProjectFolder(projectRoot: string): void {
  if (!isProjectFolderAvailable(projectRoot)) throw new Error('Project working directory is unavailable');
}
