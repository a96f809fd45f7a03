import { isClosedFolder } from '../../project-folder/require-project-folder.js';
import type { MaintenanceOptions } from '../workspace/project-workspace.js';
import type { VevaviManifests, WorkspaceProjectionReconciliationRepository } from './project-package-projection.js';
import type { ProjectPackageProjectionService } from './project-package-projection-service.js';

export interface WorkspaceProjectionReconciliationDependencies {
  repository: WorkspaceProjectionReconciliationRepository;
  vevaviFolders: VevaviManifests;
  projections: Pick<
    ProjectPackageProjectionService,
    'wholeSince' | 'persistUnlessWhole' | 'passOver' | 'recordFailure'
  >;
}

/** Brings the folders of all projects up to date, whatever a crash or another program has done to them. */
export class WorkspaceProjectionReconciliationService {
  readonly #deps: WorkspaceProjectionReconciliationDependencies;

  constructor(deps: WorkspaceProjectionReconciliationDependencies) {
    this.#deps = deps;
  }

  /** Reconciles the projects. With `onFailure` the others go on; without it the first failure is thrown. */
  run({ projectId: only, onFailure = rethrow }: MaintenanceOptions = {}): void {
    const { repository, vevaviFolders, projections } = this.#deps;
    for (const { projectId, projectRoot, vevaviIds } of repository.listProjectsWithFolders(only)) {
      // As with a drive that is not connected.
      if (isClosedFolder({ projectId, projectRoot })) {
        projections.passOver(projectId);
        continue;
      }
      try {
        // To write the manifest of a large canvas takes longer than all the rest of the start.
        const time = projections.wholeSince(projectId);
        for (const id of vevaviIds) {
          const isUnchanged = time !== undefined && vevaviFolders.hasManifestSince(id, time);
          if (!isUnchanged) vevaviFolders.persistVevaviManifest(id);
        }
        if (time === undefined) projections.persistUnlessWhole(projectId);
      } catch (error) {
        projections.recordFailure(projectId, error);
        onFailure({ projectId, error });
      }
    }
  }
}

function rethrow({ error }: { error: unknown }): never {
  throw error;
}
