import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import type { SessionActivationService } from '../conversation/session-activation-service.js';
import type { WorkspaceSessionRetentionCoordinator } from '../session-retention/workspace-session-retention-coordinator.js';
import type { WorkspaceDeletionRepository, WorkspaceProjectDeletionInspection } from './workspace-deletion.js';
import type { VevaviMeasurements } from './workspace-neighbours.js';

export interface ProjectDeletionDependencies {
  repository: WorkspaceDeletionRepository;
  unitOfWork: UnitOfWork;
  sessionRetention: WorkspaceSessionRetentionCoordinator;
  activation: SessionActivationService;
  assetFabric: Pick<AssetFabricGateway, 'prepareProjectDeletion' | 'finalizeProjectDeletion'>;
  measurements: VevaviMeasurements;
}

/** Deletes projects from the workspace. Their folders on disk stay: the desktop host moves one to the system's trash. */
export class ProjectDeletionService {
  readonly #deps: ProjectDeletionDependencies;

  constructor(deps: ProjectDeletionDependencies) {
    this.#deps = deps;
  }

  /** Refuses as `delete` does, so that nobody throws away the folder of a project that cannot be deleted. */
  inspect(projectId: string): WorkspaceProjectDeletionInspection {
    const { vevaviIds, ...inspection } = this.#inspect(projectId);
    return inspection;
  }

  delete(projectId: string): void {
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

  #inspect(projectId: string) {
    const { repository, sessionRetention } = this.#deps;
    const inspection = repository.inspectProject(projectId);
    if (!inspection) throw new Error('Project does not exist');
    if (sessionRetention.hasActiveWork(inspection.sessionIds)) {
      throw new Error('Stop the running Project tasks before deletion');
    }
    return inspection;
  }
}
