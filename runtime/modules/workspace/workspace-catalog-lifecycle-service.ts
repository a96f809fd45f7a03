import type { ProjectFolderInput } from '../../../shared/contracts/workspace.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import { ensureProjectWorkspace } from '../../project-folder/project-folders.js';
import { isFolderAway } from '../../project-folder/project-paths.js';
import { holdsAnotherProject, requireProjectFolder } from '../../project-folder/require-project-folder.js';
import type { SessionActivationService } from '../conversation/session-activation-service.js';
import { activeSessionKey, activeVevaviKey } from '../conversation/session-selection.js';
import { catalogName } from './catalog-names.js';
import type { WorkspaceCatalogRepository } from './workspace-catalog-repository.js';
import type { WorkspaceCreationService } from './workspace-creation-service.js';
import type { ProjectPackages, VevaviFolders } from './workspace-neighbours.js';
import type { WorkspaceVevaviPathOperationService } from './workspace-vevavi-path-operation-service.js';

export interface WorkspaceCatalogLifecycleDependencies {
  catalog: WorkspaceCatalogRepository;
  creation: WorkspaceCreationService;
  pathOperations: WorkspaceVevaviPathOperationService;
  activation: SessionActivationService;
  vevaviFolders: VevaviFolders;
  projectPackages: ProjectPackages;
  unitOfWork: UnitOfWork;
  now: () => string;
}

/**
 * Changes projects and canvases that exist. Their folders are written after the commit: when that fails the change stays,
 * and the next one or the next start writes them again.
 */
export class WorkspaceCatalogLifecycleService {
  readonly #deps: WorkspaceCatalogLifecycleDependencies;

  constructor(deps: WorkspaceCatalogLifecycleDependencies) {
    this.#deps = deps;
  }

  /**
   * A canvas with a folder is called like the folder, which may need another name than the one asked for. Its folder stays
   * while somebody works in it, except for the run that asks.
   */
  renameVevavi(vevaviId: string, title: string, askingRunId?: string): void {
    const { catalog, pathOperations, now } = this.#deps;
    const name = catalogName(title);
    if (!name) throw new Error('Vevavi name cannot be empty');
    const { projectId } = this.#requireActive(vevaviId);
    const projectRoot = catalog.getProjectRoot(projectId);
    if (projectRoot === undefined) {
      catalog.renameVevavi(vevaviId, name, now());
    } else {
      requireProjectFolder({ projectId, projectRoot });
      pathOperations.rename(vevaviId, name, askingRunId);
    }
  }

  /** Pinning a pinned canvas again moves it to the top. */
  setVevaviPinned(vevaviId: string, pinned: boolean): void {
    const { catalog, vevaviFolders, now } = this.#deps;
    this.#requireActive(vevaviId);
    const timestamp = now();
    catalog.setVevaviPinned(vevaviId, pinned ? timestamp : null, timestamp);
    vevaviFolders.tryToPersist(vevaviId);
  }

  archiveVevavi(vevaviId: string): void {
    const { catalog } = this.#deps;
    const { projectId } = this.#requireActive(vevaviId);
    if (catalog.hasActiveVevaviTask(vevaviId)) {
      throw new Error('Stop the running tasks in this Vevavi before continuing');
    }
    this.#setArchived({ vevaviId, projectId, archived: true });
  }

  /** Opens nothing. */
  restoreVevavi(vevaviId: string): void {
    const vevavi = this.#deps.catalog.getVevaviLifecycle(vevaviId);
    if (!vevavi?.archived) throw new Error('Archived Vevavi does not exist');
    this.#setArchived({ vevaviId, projectId: vevavi.projectId, archived: false });
  }

  /** The folder on disk keeps its name. */
  renameProject(projectId: string, name: string): void {
    const { catalog, projectPackages, now } = this.#deps;
    const projectName = catalogName(name);
    if (!projectName) throw new Error('Project name cannot be empty');
    const projectRoot = catalog.getProjectRoot(projectId);
    // This is asked before the change: without the folder its package cannot follow.
    if (projectRoot !== undefined) requireProjectFolder({ projectId, projectRoot });
    if (!catalog.renameProject(projectId, projectName, now())) throw new Error('Project does not exist');
    projectPackages.persistProjectPackage(projectId);
  }

  /** False when the folder belongs to another project. */
  bindProjectFolder(projectId: string, folder: ProjectFolderInput): boolean {
    const { catalog, creation, unitOfWork } = this.#deps;
    if (!catalog.projectExists(projectId)) throw new Error('Project does not exist');
    if (catalog.projectHasFolder(projectId)) throw new Error('Project already has a bound working folder');
    if (holdsAnotherProject({ projectId, projectRoot: folder.path })) return false;
    return unitOfWork.run(() => {
      const isInserted = creation.insertProjectFolder(projectId, folder);
      if (isInserted) ensureProjectWorkspace(folder.path);
      return isInserted;
    });
  }

  #requireActive(vevaviId: string): { projectId: string } {
    const vevavi = this.#deps.catalog.getVevaviLifecycle(vevaviId);
    if (!vevavi || vevavi.archived) throw new Error('Vevavi does not exist or is archived');
    return vevavi;
  }

  #setArchived({ vevaviId, projectId, archived }: { vevaviId: string; projectId: string; archived: boolean }): void {
    const { catalog, unitOfWork, vevaviFolders, projectPackages, now } = this.#deps;
    const timestamp = now();
    unitOfWork.run(() => {
      catalog.setVevaviArchived(vevaviId, archived ? timestamp : null, timestamp);
      catalog.touchProject(projectId, timestamp);
      if (archived && this.#isSelected(vevaviId)) this.#selectAnother();
    });
    vevaviFolders.tryToPersist(vevaviId);
    const projectRoot = catalog.getProjectRoot(projectId);
    // The change needs no files. A folder that is away gets its package after its return, as it gets its manifest.
    if (projectRoot === undefined || !isFolderAway(projectRoot)) projectPackages.persistProjectPackage(projectId);
  }

  #isSelected(vevaviId: string): boolean {
    const { catalog } = this.#deps;
    const sessionId = catalog.getMetadata(activeSessionKey);
    return (
      catalog.getMetadata(activeVevaviKey) === vevaviId ||
      (!!sessionId && catalog.sessionBelongsToVevavi(sessionId, vevaviId))
    );
  }

  /** The first canvas of the list that can be opened: one without a conversation must not hold up the archiving. */
  #selectAnother(): void {
    const { catalog, activation } = this.#deps;
    const next = catalog.listActiveVevaviIds().find((id) => catalog.getVevaviActivation(id)?.sessionId !== undefined);
    if (next !== undefined) {
      activation.activateVevavi(next);
    } else {
      catalog.setMetadata(activeVevaviKey, '');
      catalog.setMetadata(activeSessionKey, '');
    }
  }
}
