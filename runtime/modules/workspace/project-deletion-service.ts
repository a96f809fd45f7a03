import { existsSync } from 'node:fs';
import { isNativePathInside } from '../../../platform/native-path.js';
import { DomainError } from '../../kernel/domain-error.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import type { SessionActivationService } from '../conversation/session-activation-service.js';
import type { WorkspaceSessionRetentionCoordinator } from '../session-retention/workspace-session-retention-coordinator.js';
import type { WorkspaceCatalogRepository } from './workspace-catalog-repository.js';
import type { WorkspaceDeletionRepository, WorkspaceProjectDeletionInspection } from './workspace-deletion.js';
import type { ProjectPackages, VevaviMeasurements } from './workspace-neighbours.js';

export interface ProjectDeletionDependencies {
  repository: WorkspaceDeletionRepository;
  catalog: Pick<WorkspaceCatalogRepository, 'listProjectFolders'>;
  unitOfWork: UnitOfWork;
  sessionRetention: WorkspaceSessionRetentionCoordinator;
  activation: SessionActivationService;
  assetFabric: Pick<AssetFabricGateway, 'prepareProjectDeletion' | 'finalizeProjectDeletion'>;
  measurements: VevaviMeasurements;
  projectPackages: Pick<ProjectPackages, 'completeProjectFolder'>;
}

/** Deletes projects from the workspace. Their folders on disk stay: the desktop host moves one to the system's trash. */
export class ProjectDeletionService {
  readonly #deps: ProjectDeletionDependencies;
  /** Projects whose folder somebody is throwing away. */
  readonly #thrownAway = new Set<string>();
  /** Projects whose user has heard that their folder is not complete. */
  readonly #warned = new Set<string>();

  constructor(deps: ProjectDeletionDependencies) {
    this.#deps = deps;
  }

  /**
   * Inspects a project for whoever is about to throw the folder away. Refuses as `delete` does, so that the folder of a
   * project that cannot be deleted stays, and when it would take other projects along.
   */
  inspect(projectId: string): WorkspaceProjectDeletionInspection {
    const { vevaviIds, ...inspection } = this.#inspect(projectId);
    const { directory } = inspection;
    if (directory !== undefined) this.#refuseOthersInside(projectId, directory);
    this.#thrownAway.add(projectId);
    try {
      this.#deps.projectPackages.completeProjectFolder(projectId);
    } catch (error) {
      console.warn(`The folder of project ${projectId} goes without what was done last`, error);
    }
    return inspection;
  }

  /**
   * Whoever opens the folder again finds all that was done. When it cannot be completed, the first attempt fails and says
   * why; the next one tries again, and deletes the project all the same.
   */
  delete(projectId: string): void {
    const { directory } = this.#inspect(projectId);
    const isThrownAway = this.#thrownAway.delete(projectId) && directory !== undefined && !existsSync(directory);
    if (!isThrownAway) this.#completeFolder(projectId);
    this.deleteAsItIs(projectId);
    this.#warned.delete(projectId);
  }

  #completeFolder(projectId: string): void {
    try {
      this.#deps.projectPackages.completeProjectFolder(projectId);
    } catch (error) {
      if (!this.#warned.has(projectId)) {
        this.#warned.add(projectId);
        throw error;
      }
      console.warn(`The folder of project ${projectId} goes without what was done last`, error);
    }
  }

  /** Deletes a project of which nobody will miss anything. */
  deleteAsItIs(projectId: string): void {
    const { repository, unitOfWork, sessionRetention, activation, assetFabric, measurements } = this.#deps;
    const { vevaviIds, sessionIds } = this.#inspect(projectId);
    unitOfWork.run(() => {
      const assets = assetFabric.prepareProjectDeletion(projectId, sessionIds);
      sessionRetention.prepareForDeletion(sessionIds);
      const next = repository.deleteProjectData(projectId);
      assetFabric.finalizeProjectDeletion(assets);
      if (next !== undefined) activation.activateSession(next);
    });
    for (const vevaviId of vevaviIds) measurements.clearVevavi(vevaviId);
  }

  #refuseOthersInside(projectId: string, directory: string): void {
    const inside = this.#deps.catalog
      .listProjectFolders()
      .filter((other) => other.projectId !== projectId && isNativePathInside(directory, other.path));
    if (!inside.length) return;
    const projects = inside.map(({ name }) => name).join(', ');
    throw new DomainError('project_folder_holds_projects', `Other Projects lie in this folder: ${projects}`, {
      projects,
    });
  }

  #inspect(projectId: string) {
    const { repository, sessionRetention } = this.#deps;
    const inspection = repository.inspectProject(projectId);
    if (!inspection) throw new Error('Project does not exist');
    if (sessionRetention.hasActiveWork(inspection.sessionIds)) {
      throw new DomainError('deletion_active_task', 'Stop the running Project tasks before deletion');
    }
    return inspection;
  }
}
