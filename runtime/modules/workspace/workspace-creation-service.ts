import { randomUUID } from 'node:crypto';
import { isAbsolute, sep } from 'node:path';
import type { ProjectFolderInput } from '../../../shared/contracts/workspace.js';
import type { WorkspaceCopy } from '../../../shared/copy/persisted-workspace-copy.js';
import { DomainError } from '../../kernel/domain-error.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import { deriveProjectManifest, readPortableProjectManifest } from '../../project-folder/portable-manifests.js';
import { isWithinVevavi } from '../../project-folder/project-folders.js';
import { isFolderAway } from '../../project-folder/project-paths.js';
import { holdsAnotherProject, requireProjectFolder } from '../../project-folder/require-project-folder.js';
import type { SessionActivationService } from '../conversation/session-activation-service.js';
import type { SessionCreationService } from '../conversation/session-creation-service.js';
import type { SessionActivationResult, SessionCreationOptions } from '../conversation/session-records.js';
import { activeProjectKey } from '../conversation/session-selection.js';
import { catalogName, requireProjectName } from './catalog-names.js';
import type { MaintenanceOptions } from './project-workspace.js';
import { readingProjectFolder } from './reading-project-folder.js';
import { readListingPackage, recoverMissingVevavies } from './recover-missing-vevavies.js';
import type { WorkspaceCatalogRepository } from './workspace-catalog-repository.js';
import type { PortableProjects, ProjectPackages, VevaviFolders } from './workspace-neighbours.js';
import type {
  ManagedProjectDirectoryAllocator,
  WorkspaceVevaviPathFilesystem,
} from './workspace-vevavi-path-operations.js';

export interface WorkspaceCreationDependencies {
  catalog: WorkspaceCatalogRepository;
  sessions: SessionCreationService;
  activation: SessionActivationService;
  unitOfWork: UnitOfWork;
  vevaviPaths: Pick<WorkspaceVevaviPathFilesystem, 'allocate'>;
  portableProjects: PortableProjects;
  vevaviFolders: VevaviFolders;
  projectPackages: ProjectPackages;
  /** Absent when the runtime was started without a place for new projects. */
  managedProjectDirectories?: ManagedProjectDirectoryAllocator;
  copy: WorkspaceCopy;
  now: () => string;
  createId?: () => string;
}

/** The folder that is being made for a new project; empty when none is. */
const announcedFolderKey = 'announced_project_folder';

export interface VevaviCreationResult {
  vevaviId: string;
  sessionId: string;
  /** Present only when the canvas was restored. */
  projectId?: string;
}

/** Makes projects and canvases, each canvas with its folder and its first conversation. */
export class WorkspaceCreationService {
  readonly #deps: WorkspaceCreationDependencies & { createId: () => string };

  constructor(deps: WorkspaceCreationDependencies) {
    this.#deps = { ...deps, createId: deps.createId ?? randomUUID };
  }

  /** Creates a project. Like the next two it writes rows alone, in the transaction of the caller. */
  createProject(name: string): string {
    const { catalog, copy, now, createId } = this.#deps;
    const id = createId();
    catalog.insertProject({ id, name: catalogName(name) || copy('workspace.untitledProject'), createdAt: now() });
    catalog.setMetadata(activeProjectKey, id);
    return id;
  }

  /** False when the project has a folder already, or the folder a project. */
  insertProjectFolder(projectId: string, { path, name }: ProjectFolderInput): boolean {
    const { catalog, now, createId } = this.#deps;
    if (!isAbsolute(path) || path.includes('\0')) throw new Error('Project folder path is invalid');
    const displayName = catalogName(name, 120);
    if (!displayName) throw new Error('Project folder name is invalid');
    const createdAt = now();
    const isInserted = catalog.insertProjectFolder({ id: createId(), projectId, path, name: displayName, createdAt });
    // The folder itself does not mark the package as outdated; its project does.
    if (isInserted) catalog.touchProject(projectId, createdAt);
    return isInserted;
  }

  /** Creates a canvas in the active project unless one is named. A folder on disk stays when the caller rolls back. */
  createVevaviRecords(
    title = '',
    projectId?: string,
    options?: SessionCreationOptions,
  ): { vevaviId: string; sessionId: string } {
    const { catalog, sessions, copy, now, createId } = this.#deps;
    const owner = this.#requireProject(projectId);
    const vevaviId = createId();
    const wantedTitle = catalogName(title) || copy('workspace.untitledVevavi');
    const folder = this.#allocateFolder(owner, wantedTitle);
    catalog.insertVevavi({ id: vevaviId, projectId: owner, title: folder?.title ?? wantedTitle, createdAt: now() });
    if (folder) catalog.setVevaviDirectory(vevaviId, folder.directory);
    return { vevaviId, sessionId: sessions.createRecords({ projectId: owner, vevaviId, options }) };
  }

  createVevavi(title?: string, projectId?: string): VevaviCreationResult {
    const owner = this.#requireProject(projectId);
    const restored = this.#restoreVevavies(owner);
    if (restored) return restored;
    const projectRoot = this.#deps.catalog.getProjectRoot(owner);
    if (projectRoot !== undefined) requireProjectFolder({ projectId: owner, projectRoot });
    const created = this.#deps.unitOfWork.run(() => this.createVevaviRecords(title, owner));
    this.#writeFolder(created.vevaviId, owner);
    return created;
  }

  /**
   * Opens the project that has the folder, restores the one that lies in it, or else starts a new one there, also where
   * nothing is left of an earlier one.
   */
  createProjectWithFolder(name: string, folder: ProjectFolderInput): SessionActivationResult {
    const { catalog } = this.#deps;
    const projectName = requireProjectName(name);
    const projectId = catalog.findProjectIdByFolderPath(folder.path);
    if (projectId === undefined && isWithinVevavi(folder.path)) {
      throw new DomainError('project_folder_in_application_data', `A Vevavi has this folder: ${folder.path}`);
    }
    const { path: projectRoot } = folder;
    const isInPlace =
      projectId === undefined || !(isFolderAway(projectRoot) || holdsAnotherProject({ projectId, projectRoot }));
    if (isInPlace) return this.#openFolder(projectName, folder);
    // The same place in another spelling: the project whose folder was moved away finds it there when it is put back.
    let samePlace = folder.path;
    while (catalog.findProjectIdByFolderPath(samePlace) !== undefined) samePlace += `${sep}.`;
    catalog.moveProjectFolder(projectId, samePlace, this.#deps.now());
    try {
      return this.#openFolder(projectName, folder);
    } catch (error) {
      catalog.moveProjectFolder(projectId, folder.path, this.#deps.now());
      throw error;
    }
  }

  #openFolder(projectName: string, folder: ProjectFolderInput): SessionActivationResult {
    const { catalog, activation, portableProjects, unitOfWork } = this.#deps;
    this.#followMovedFolder(folder.path);
    const listed = catalog.findProjectIdByFolderPath(folder.path);
    if (listed !== undefined) portableProjects.takeOverNewer(listed);
    const opened = catalog.findWorkspaceByFolderPath(folder.path);
    if (opened) return activation.activateSession(opened.sessionId);
    const emptyProjectId = catalog.findProjectIdByFolderPath(folder.path);
    if (emptyProjectId !== undefined) {
      return { projectId: emptyProjectId, ...this.createVevavi(undefined, emptyProjectId) };
    }
    const restored = readingProjectFolder(folder.path, () => {
      const manifest = readPortableProjectManifest(folder.path) ?? deriveProjectManifest(folder.path);
      return manifest && portableProjects.restore({ name: projectName, folderInput: folder, manifest });
    });
    if (restored) return restored;

    const created = unitOfWork.run(() => {
      const projectId = this.createProject(projectName);
      this.insertProjectFolder(projectId, folder);
      return { projectId, ...this.createVevaviRecords(undefined, projectId) };
    });
    this.#writeFolder(created.vevaviId, created.projectId);
    return created;
  }

  /** Creates a project in a new folder of its own. */
  createManagedProject(name: string): SessionActivationResult {
    const { catalog, managedProjectDirectories } = this.#deps;
    const projectName = requireProjectName(name);
    if (!managedProjectDirectories) throw new Error('Default Project working directory is unavailable');
    this.#removeAbandonedFolder(managedProjectDirectories);
    const announce = (path: string) => catalog.setMetadata(announcedFolderKey, path);
    const { folder, rollbackIfEmpty } = managedProjectDirectories.allocate(projectName, announce);
    try {
      const created = this.createProjectWithFolder(projectName, folder);
      announce('');
      return created;
    } catch (error) {
      try {
        // What failed after the commit leaves a project that keeps its folder.
        if (catalog.findProjectIdByFolderPath(folder.path) === undefined) rollbackIfEmpty();
      } catch {
        // An empty folder may be left. The caller has to hear of what went wrong first.
      }
      throw error;
    }
  }

  /** Shows what was done in the folders elsewhere since, as on another machine or before a backup was put back. */
  takeOverNewerProjects({ projectId: only, onFailure }: MaintenanceOptions = {}): void {
    const { catalog, portableProjects } = this.#deps;
    for (const { projectId } of catalog.listProjectFolders(only)) {
      try {
        portableProjects.takeOverNewer(projectId);
      } catch (error) {
        onFailure?.({ projectId, error });
      }
    }
  }

  /** Brings back canvases that are there on disk but not in the catalog. Gives their number. */
  recoverMissingVevavies(options?: MaintenanceOptions): number {
    return recoverMissingVevavies(this.#deps, options);
  }

  /**
   * A project whose folder was moved goes on at its new place. A folder with an earlier package is a copy, such as a
   * backup, and becomes a project of its own.
   */
  #followMovedFolder(path: string): void {
    const { catalog, projectPackages, now } = this.#deps;
    if (catalog.findProjectIdByFolderPath(path) !== undefined) return;
    const projectId = projectPackages.findLastPackage(path);
    const projectRoot = projectId === undefined ? undefined : catalog.getProjectRoot(projectId);
    if (projectId === undefined || projectRoot === undefined) return;
    const isInPlace = !isFolderAway(projectRoot) && !holdsAnotherProject({ projectId, projectRoot });
    if (!isInPlace) catalog.moveProjectFolder(projectId, path, now());
  }

  /** A process that ended before the project stood in the catalog has left its folder, which would keep the name taken. */
  #removeAbandonedFolder(directories: ManagedProjectDirectoryAllocator): void {
    const { catalog } = this.#deps;
    const path = catalog.getMetadata(announcedFolderKey);
    if (!path || catalog.findProjectIdByFolderPath(path) !== undefined) return;
    try {
      directories.removeAbandoned(path);
    } catch {
      // When this fails, the new project gets another name.
    }
  }

  #requireProject(projectId: string | undefined): string {
    const { catalog } = this.#deps;
    const owner = projectId ?? catalog.getMetadata(activeProjectKey);
    if (owner === undefined || !catalog.projectExists(owner)) throw new Error('Project does not exist');
    return owner;
  }

  #allocateFolder(projectId: string, title: string) {
    const { catalog, vevaviPaths } = this.#deps;
    const projectRoot = catalog.getProjectRoot(projectId);
    if (projectRoot === undefined) return undefined;
    const reservedDirectories = catalog.listProjectDirectories(projectId);
    return vevaviPaths.allocate({ projectRoot, title, reservedDirectories });
  }

  /** A project without canvases takes those that the package in its folder lists. */
  #restoreVevavies(projectId: string): SessionActivationResult | undefined {
    const { catalog, portableProjects } = this.#deps;
    const path = catalog.projectHasVevavi(projectId) ? undefined : catalog.getProjectRoot(projectId);
    const manifest = path === undefined ? undefined : readListingPackage(path);
    if (path === undefined || !manifest) return undefined;
    const { name } = manifest;
    return portableProjects.restore({
      name,
      folderInput: { path, name },
      manifest,
      options: { existingProjectId: projectId },
    });
  }

  #writeFolder(vevaviId: string, projectId: string): void {
    this.#deps.vevaviFolders.tryToPersist(vevaviId);
    this.#deps.projectPackages.persistProjectPackage(projectId);
  }
}
