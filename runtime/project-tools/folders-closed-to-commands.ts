import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { applicationDataAreas } from '../../platform/application-data.js';
import { canonicalPath } from '../../platform/canonical-path.js';
import { isNativePathInside } from '../../platform/native-path.js';
import { listVevaviFolders, vevaviesFolder } from '../project-folder/project-folders.js';
import { disarmNewRepositories, findRepositories, placesOfGitSettings } from './git-settings.js';
import { linkedSkillPlaces } from './linked-skills.js';
import { foldersClosedToAgents } from './protected-paths.js';

/** Where the application keeps its own data, and within them those that commands may write. */
export interface ApplicationFolders {
  artifactRoot: string;
  scratchRoot: string;
}

export interface CommandFolders {
  /** What a command must leave as it is, although it may write all around it. */
  closedRoots: string[];
  /** The folders of canvases. It may write in them, but put nothing in their place: the application works there, too. */
  canvasRoots: string[];
  /** Call it afterwards. Names the repositories that a program has made and that have lost the settings which run something. */
  disarmRepositories(): string[];
}

/**
 * Finds them where a command may write. Such a place can lie around the application's data and around other projects, and so can
 * one that the user has allowed.
 */
export function findCommandFolders(
  { artifactRoot, scratchRoot }: ApplicationFolders,
  writeRoots: readonly string[],
  projectFolders: readonly string[],
): CommandFolders {
  const scratch = canonicalPath(scratchRoot);
  const roots = writeRoots.map(canonicalPath);
  const isWritable = (path: string) => roots.some((root) => isNativePathInside(root, path));
  const ownData = applicationDataAreas(canonicalPath(artifactRoot)).filter(
    (path) => !isNativePathInside(path, scratch) && isWritable(path),
  );
  // Only those are looked at: others may lie on a drive that does not answer.
  const listed = [...new Set(projectFolders)].filter((path) => isWritable(path) && existsSync(path));
  const repositories = findRepositories(listed);
  const projects = [...new Set([...listed, ...repositories.projects])];
  const names = [...foldersClosedToAgents, vevaviesFolder];
  return {
    closedRoots: [
      ...projects.flatMap((path) => [...names.map((name) => join(path, name)), ...linkedSkillPlaces(path)]),
      ...placesOfGitSettings(repositories),
      ...ownData,
    ],
    canvasRoots: projects.flatMap(listVevaviFolders),
    disarmRepositories: () => disarmNewRepositories(listed, repositories),
  };
}
