import { DomainError } from '../../kernel/domain-error.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import { isClosedFolder, requireProjectFolder } from '../../project-folder/require-project-folder.js';
import type { SessionActivationService } from '../conversation/session-activation-service.js';
import type { WorkspaceSessionRetentionCoordinator } from '../session-retention/workspace-session-retention-coordinator.js';
import type { MaintenanceOptions, VevaviWorkspace } from './project-workspace.js';
import type { WorkspaceCatalogRepository } from './workspace-catalog-repository.js';
import type { WorkspaceDeletionRepository, WorkspaceVevaviDeletionFilesystem } from './workspace-deletion.js';
import type { ProjectMaterials, ProjectPackages, VevaviFolders, VevaviMeasurements } from './workspace-neighbours.js';

export interface WorkspaceVevaviDeletionDependencies {
  catalog: Pick<
    WorkspaceCatalogRepository,
    'getMetadata' | 'setMetadata' | 'listProjectDirectories' | 'listProjectFolders'
  >;
  repository: WorkspaceDeletionRepository;
  unitOfWork: UnitOfWork;
  sessionRetention: WorkspaceSessionRetentionCoordinator;
  activation: SessionActivationService;
  filesystem: WorkspaceVevaviDeletionFilesystem;
  vevaviFolders: VevaviFolders;
  measurements: VevaviMeasurements;
  projectPackages: ProjectPackages;
  projectMaterials: ProjectMaterials;
  now: () => string;
}

/** The folders of deleted canvases that are still in their places. */
const deletedFoldersKey = 'deleted_vevavi_folders';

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
    if (projectRoot !== undefined) requireProjectFolder({ projectId, projectRoot });
    const workspace = this.#deps.vevaviFolders.get(vevaviId);
    const isFolderWanted = workspace && !deleteWorkspaceDirectory && !filesystem.isEmpty(workspace);

    unitOfWork.run(() => {
      sessionRetention.prepareForDeletion(sessionIds);
      const next = repository.deleteVevaviData(vevaviId, inspection);
      if (next !== undefined) activation.activateVevavi(next);
      if (workspace) this.#noteFolders([...this.#notedFolders(), workspace]);
    });
    measurements.clearVevavi(vevaviId);
    try {
      // Before the package, which takes longer and may fail: the next start would take a folder that is left for a canvas
      // that got lost.
      if (isFolderWanted) this.#putAway(workspace);
      else if (workspace) filesystem.delete(workspace);
      if (workspace) this.#forgetFolder(workspace);
      this.#deps.projectMaterials.countKeptMaterials(projectId);
    } finally {
      this.#deps.projectPackages.persistProjectPackage(projectId);
    }
  }

  /**
   * A process that ended right after the commit has left the folder in its place, where it would count as that of a canvas
   * that got lost. It goes to the trash in any case.
   */
  finishInterrupted({ projectId: only, onFailure }: MaintenanceOptions = {}): void {
    const projectIds = new Set(this.#deps.catalog.listProjectFolders().map((project) => project.projectId));
    for (const workspace of this.#notedFolders()) {
      const { projectId, directory } = workspace;
      if (only !== undefined && projectId !== only) continue;
      // With a drive that is away the canvas would return if nobody knew any more that it was deleted.
      if (projectIds.has(projectId) && isClosedFolder(workspace)) continue;
      try {
        // By now another canvas may have the name.
        if (!this.#deps.catalog.listProjectDirectories(projectId).includes(directory)) this.#putAway(workspace);
        this.#forgetFolder(workspace);
      } catch (error) {
        onFailure?.({ projectId, error });
      }
    }
  }

  #notedFolders(): VevaviWorkspace[] {
    return JSON.parse(this.#deps.catalog.getMetadata(deletedFoldersKey) || '[]');
  }

  #noteFolders(workspaces: readonly VevaviWorkspace[]): void {
    this.#deps.catalog.setMetadata(deletedFoldersKey, JSON.stringify(workspaces));
  }

  #forgetFolder({ vevaviId }: VevaviWorkspace): void {
    this.#noteFolders(this.#notedFolders().filter((noted) => noted.vevaviId !== vevaviId));
  }

  /** Pictures from the folder are listed in the library, too, and can be used on other canvases. */
  #putAway(workspace: VevaviWorkspace): void {
    const { repository, unitOfWork, filesystem, now } = this.#deps;
    const directory = filesystem.preserve(workspace);
    if (directory !== undefined) unitOfWork.run(() => repository.moveVevaviFiles(workspace, directory, now()));
  }
}
