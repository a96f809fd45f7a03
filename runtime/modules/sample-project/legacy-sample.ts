import { existsSync, realpathSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { ProjectDeletionService } from '../workspace/project-deletion-service.js';
import type { WorkspaceCatalogRepository } from '../workspace/workspace-catalog-repository.js';
import type { SQLiteSampleWorkspaceRepository } from './sqlite-sample-workspace-repository.js';

export interface LegacySampleRemoval {
  catalog: Pick<WorkspaceCatalogRepository, 'getMetadata' | 'setMetadata'>;
  repository: Pick<SQLiteSampleWorkspaceRepository, 'findProjectByName' | 'isAsMade'>;
  projectDeletion: Pick<ProjectDeletionService, 'deleteAsItIs'>;
  managedProjectsRoot?: string;
}

/** The name of the sample project and its folder in the first builds. */
const legacySampleProjectName = '样品工作流';
const legacySampleProjectCleanupMetadataKey = 'legacy_sample_project_removed';

/**
 * Removes the sample of the first builds, once. One that somebody has worked in, or that lies in a folder of the user's,
 * stays for good. Answers whether there was one to remove.
 */
export function removeLegacySampleProject(deps: LegacySampleRemoval): boolean {
  const { catalog, repository, projectDeletion, managedProjectsRoot } = deps;
  if (managedProjectsRoot === undefined || catalog.getMetadata(legacySampleProjectCleanupMetadataKey) === '1')
    return false;
  try {
    const legacy = repository.findProjectByName(legacySampleProjectName);
    const isOurs =
      legacy !== undefined &&
      (legacy.folder === null || isSameFolder(legacy.folder, join(managedProjectsRoot, legacySampleProjectName))) &&
      repository.isAsMade(legacy.projectId, legacy.folder);
    if (isOurs) {
      projectDeletion.deleteAsItIs(legacy.projectId);
      if (legacy.folder !== null) rmSync(legacy.folder, { recursive: true, force: true });
    }
    catalog.setMetadata(legacySampleProjectCleanupMetadataKey, '1');
    return isOurs;
  } catch (error) {
    console.warn('[Runtime] Failed to remove the legacy sample Project', error);
    return false;
  }
}

function isSameFolder(left: string, right: string): boolean {
  return left === right || (existsSync(left) && existsSync(right) && realpathSync(left) === realpathSync(right));
}
