import { DomainError } from '../../kernel/domain-error.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import type { SessionActivationService } from '../conversation/session-activation-service.js';
import type { WorkspaceSessionRetentionCoordinator } from '../session-retention/workspace-session-retention-coordinator.js';
import type { VevaviWorkspace } from './project-workspace.js';
import { requireProjectFolder } from './require-project-folder.js';
import type { WorkspaceDeletionRepository, WorkspaceVevaviDeletionFilesystem } from './workspace-deletion.js';
import type { ProjectPackages, VevaviFolders, VevaviMeasurements } from './workspace-neighbours.js';

export interface WorkspaceVevaviDeletionDependencies {
  repository: WorkspaceDeletionRepository;
  unitOfWork: UnitOfWork;
  sessionRetention: WorkspaceSessionRetentionCoordinator;
  activation: SessionActivationService;
  filesystem: WorkspaceVevaviDeletionFilesystem;
  vevaviFolders: VevaviFolders;
  measurements: VevaviMeasurements;
  projectPackages: ProjectPackages;
  now: () => string;
}

export class WorkspaceVevaviDeletionService {
  readonly #deps: WorkspaceVevaviDeletionDependencies;

  constructor(deps: WorkspaceVevaviDeletionDependencies) {
    this.#deps = deps;
  }

  /**
   * Deletes the canvas. Its folder goes to the trash of the project, unless the user wants it deleted or it is empty.
   */
  delete(vevaviId: string, { deleteWorkspaceDirectory = false }: { deleteWorkspaceDirectory?: boolean } = {}): void {
    const { repository, unitOfWork, sessionRetention, activation, filesystem, measurements } = this.#deps;
    const inspection = repository.inspectVevavi(vevaviId);
    if (!inspection) throw new Error('Vevavi does not exist');
    const { projectId, projectRoot, sessionIds } = inspection;
    if (sessionRetention.hasActiveWork(sessionIds)) {
      throw new DomainError('deletion_active_task', 'Stop the running Vevavi tasks before deletion');
    }
    // The canvas would return with its folder.
    if (projectRoot !== undefined) requireProjectFolder(projectRoot);
    const workspace = this.#deps.vevaviFolders.get(vevaviId);
    const isFolderWanted = workspace && !deleteWorkspaceDirectory && !filesystem.isEmpty(workspace);

    unitOfWork.run(() => {
      sessionRetention.prepareForDeletion(sessionIds);
      const next = repository.deleteVevaviData(vevaviId, inspection);
      if (next !== undefined) activation.activateVevavi(next);
    });
    measurements.clearVevavi(vevaviId);
    try {
      // Before the package, which takes longer and may fail: the next start would take a folder that is left for a canvas
      // that got lost.
      if (isFolderWanted) this.#putAway(workspace);
      else if (workspace) filesystem.delete(workspace);
    } finally {
      this.#deps.projectPackages.persistProjectPackage(projectId);
    }
  }

  /** Pictures from the folder are listed in the library, too, and can be used on other canvases. */
  #putAway(workspace: VevaviWorkspace): void {
    const { repository, unitOfWork, filesystem, now } = this.#deps;
    const directory = filesystem.preserve(workspace);
    if (directory !== undefined) unitOfWork.run(() => repository.moveVevaviFiles(workspace, directory, now()));
  }
}
