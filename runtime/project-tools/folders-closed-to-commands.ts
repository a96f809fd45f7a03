import { join } from 'node:path';
import { applicationDataAreas } from '../../platform/application-data.js';
import { canonicalPath } from '../../platform/canonical-path.js';
import { isNativePathInside } from '../../platform/native-path.js';
import type { ProjectShellLocation } from '../../shared/contracts/workspace.js';
import { linkedSkillPlaces } from './linked-skills.js';
import { foldersClosedToAgents } from './protected-paths.js';

/** Where the application keeps its own data, and within them those that commands may write. */
export interface ApplicationFolders {
  artifactRoot: string;
  scratchRoot: string;
}

/**
 * What a command must leave as it is, although it may write all around it. A project can lie around the application's data,
 * and so can a place that the user has allowed.
 */
export function foldersClosedToCommands(
  { artifactRoot, scratchRoot }: ApplicationFolders,
  { kind, displayPath }: ProjectShellLocation,
  writeRoots: readonly string[] = [displayPath],
): string[] {
  const scratch = canonicalPath(scratchRoot);
  const roots = writeRoots.map(canonicalPath);
  const ownData = applicationDataAreas(canonicalPath(artifactRoot)).filter(
    (path) => !isNativePathInside(path, scratch) && roots.some((root) => isNativePathInside(root, path)),
  );
  const ofProject =
    kind === 'project'
      ? [...foldersClosedToAgents.map((name) => join(displayPath, name)), ...linkedSkillPlaces(displayPath)]
      : [];
  return [...ofProject, ...ownData];
}
