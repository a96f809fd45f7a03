/*
 * Lets a page choose, create, show and delete projects that have folders on disk. Page arguments
 * arrive as unknown and are checked before a command goes to the runtime. A chosen folder is kept
 * in the selection registry under a random id, and creating a project later exchanges that id for
 * the path. Deletion has a fixed order: the folder is noted and moved to the trash, then the
 * runtime deletes the project, then the note goes, and last the cover. The note stays on disk when
 * a step in between fails, so a later attempt can still finish.
 */
import { randomUUID } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, resolve } from 'node:path';
import type { ShellSystem, ShellWindow } from '../../packages/desktop-shell/index.js';
import { isApplicationData } from '../../platform/application-data.js';
import { isNativePathInside } from '../../platform/native-path.js';
import type { ProjectFolderSelection } from '../../shared/contracts/desktop.js';
import type { RuntimeCommandCompleted } from '../../shared/contracts/runtime-commands.js';
import type { RuntimeErrorCode } from '../../shared/failures/agent-error-category.js';
import type { NativeActionDependencies } from '../asset-access/native-action.js';
import { type RuntimeLink, startedRuntime } from '../asset-access/runtime-link.js';
import type { PictureCopies } from '../previews/picture-copies.js';
import { desktopHostCopy } from '../windows/desktop-host-copy.js';
import { forgetProjectDeletion, isProjectFolderInTrash, noteProjectDeletion } from './interrupted-project-deletions.js';
import { removeProjectCover } from './project-cover-store.js';
import type { ProjectFolderSelectionRegistry } from './project-folder-selection-registry.js';
import { ProjectFolderUnavailableError } from './project-folder-unavailable-error.js';
import { regularEntry } from './regular-entry.js';
import { projectNameIn, validateProjectTrashTarget } from './validate-project-trash-target.js';

/**
 * Folders are granted through the selections below, not through asset grants, so the shared
 * dependencies come without them.
 */
export interface ProjectActionsDependencies extends Omit<NativeActionDependencies, 'grants'> {
  selections: ProjectFolderSelectionRegistry;
  system: ShellSystem;
  /** Folders that hold more than a project: the user's own, and the application's data. */
  protectedDirectories: readonly string[];
  /**
   * Notes of unfinished deletions and the covers are both stored below this folder, so a restart
   * must pass the same one to find them again.
   */
  applicationDataRoot: string;
  pictureCopies: PictureCopies;
}

/** The user has chosen a folder in which a project would lie among the application's own files. */
class ApplicationDataFolderError extends Error {
  override readonly name = 'ApplicationDataFolderError';
  /**
   * With satisfies, a code that is not among the known runtime codes does not compile.
   */
  readonly code = 'project_folder_in_application_data' satisfies RuntimeErrorCode;

  constructor(path: string) {
    super(`Ambrel keeps its own data in this folder: ${path}`);
  }
}

/** Commands may write all of a project, and settings in the home run programs at the next sign-in. */
class HomeFolderError extends Error {
  override readonly name = 'HomeFolderError';
  readonly code = 'project_folder_around_home' satisfies RuntimeErrorCode;

  constructor(path: string) {
    super(`The home of the user lies in this folder: ${path}`);
  }
}

/** The folder stays, and the user has to know that the project can go without it. */
class ProjectFolderNotTrashedError extends Error {
  override readonly name = 'ProjectFolderNotTrashedError';
  readonly code = 'project_folder_not_trashed' satisfies RuntimeErrorCode;
}

const maxNameLength = 80;
/**
 * Bounds project ids and selection ids alike; a random UUID has 36 characters and fits well.
 */
const maxIdLength = 128;

/** What a page may do with the folders of projects. Its arguments are checked here. */
export class ProjectActions {
  readonly #dependencies: ProjectActionsDependencies;

  constructor(dependencies: ProjectActionsDependencies) {
    this.#dependencies = dependencies;
  }

  /**
   * Registers the real path for this page only and answers with an id, which createProject takes
   * later. A cancelled dialog gives null and registers nothing.
   */
  async selectProjectFolder(owner: ShellWindow, pageId: number): Promise<ProjectFolderSelection | null> {
    const { dialogs, selections, windows } = this.#dependencies;
    const [chosen] = await dialogs.open({
      owner,
      title: desktopHostCopy(windows.locale, 'dialog.project.folder'),
      buttonLabel: desktopHostCopy(windows.locale, 'dialog.select'),
      choose: 'folder',
      createFolder: true,
      placeName: 'project',
    });
    if (!chosen) return null;
    // Links are resolved before the checks, so a link to the home or to application data is judged
    // by where it leads, and that same path is registered.
    const path = await realpath(resolve(chosen));
    if (!(await regularEntry(path, 'folder'))) throw new Error('The selected path is not a folder');
    if (isApplicationData(path)) throw new ApplicationDataFolderError(path);
    // The home is the second argument because the question is whether it lies in the chosen
    // folder. With the home /home/a, both /home and /home/a are refused, while /home/a/Film
    // passes.
    if (isNativePathInside(path, await realpath(homedir()))) throw new HomeFolderError(path);
    // The root of a drive has an empty basename, so its whole path serves as the name.
    const name = basename(path) || path;
    const selectionId = randomUUID();
    selections.register(selectionId, { pageId, folder: { path, name } });
    // The page sees the name from the folder's manifest if there is one, while the registered
    // selection keeps the plain folder name for the runtime.
    return { selectionId, folder: { name: (await projectNameIn(path)) ?? name, displayPath: path } };
  }

  async createProject(name: unknown, selectionId: unknown, pageId: number): Promise<RuntimeCommandCompleted> {
    const runtime = startedRuntime(this.#dependencies.getRuntime());
    // White space is collapsed before the length is measured: '  My \n film ' becomes 'My film', 7
    // characters. A value that is no string becomes '' and fails the same check as a blank name.
    const projectName = typeof name === 'string' ? name.replace(/\s+/g, ' ').trim() : '';
    if (projectName.length < 1 || projectName.length > maxNameLength) {
      throw new Error(`Project name must contain 1 to ${maxNameLength} characters`);
    }
    const command = { type: 'project.create', name: projectName } as const;
    if (selectionId === undefined || selectionId === null) return runtime.invoke(command);
    if (typeof selectionId !== 'string' || selectionId.length > maxIdLength) {
      throw new Error('Project working-folder grant is invalid');
    }
    // The registry refuses an id that is expired, in use or of another page. It drops the
    // selection only once invoke has succeeded, so a refused command can be repeated with the same
    // id.
    return this.#dependencies.selections.consumeOnSuccess(selectionId, pageId, (folder) =>
      runtime.invoke({ ...command, folder }),
    );
  }

  async revealProjectFolder(projectId: unknown): Promise<true> {
    const runtime = startedRuntime(this.#dependencies.getRuntime());
    assertProjectId(projectId);
    const { id, folder } = await runtime.query({ type: 'project.folder.resolve', projectId });
    // The answer must be for the project that was asked about, or the folder of another one could
    // open.
    if (id !== projectId || typeof folder?.path !== 'string') throw new Error('Project has no bound working folder');
    const path = resolve(folder.path);
    if (!(await regularEntry(path, 'folder'))) {
      throw new ProjectFolderUnavailableError('Project working folder is unavailable');
    }
    // A failed opening is reported as a returned text, not as a rejection, so the result has to be
    // looked at.
    const failure = await this.#dependencies.system.openPath(path);
    if (failure) throw new Error(`Failed to open the Project working folder: ${failure}`);
    return true;
  }

  /**
   * If moving the folder fails, the project is left as it was. If the runtime fails after the
   * move, the note remains and a second call skips the move.
   */
  async deleteProject(projectId: unknown, deleteWorkspaceDirectory: unknown): Promise<RuntimeCommandCompleted> {
    const runtime = startedRuntime(this.#dependencies.getRuntime());
    assertProjectId(projectId);
    // Only a real true may move a folder; a truthy value such as 'yes' is refused, and undefined
    // means the folder stays.
    if (deleteWorkspaceDirectory !== undefined && typeof deleteWorkspaceDirectory !== 'boolean') {
      throw new Error('Project deletion option is invalid');
    }
    // The folder goes first: without the project, nobody would know any more where it is.
    if (deleteWorkspaceDirectory) await this.#removeFolder(runtime, projectId);
    const deleted = await runtime.invoke({ type: 'project.delete', projectId });
    const { applicationDataRoot } = this.#dependencies;
    // Reached only when the runtime has deleted the project. Forgetting the note sooner would lose
    // track of a project whose folder is already in the trash.
    forgetProjectDeletion(applicationDataRoot, projectId);
    // Without the folder nobody opens the project again, and nobody needs its cover.
    if (deleteWorkspaceDirectory) {
      // The project is gone by now, so a cover that cannot be removed is logged and does not make
      // the deletion fail.
      await removeProjectCover(applicationDataRoot, projectId).catch((error) => {
        console.warn(`The cover of project ${projectId} stays`, error);
      });
      // Not awaited, so the page gets its answer without waiting for the tidying.
      void this.#dependencies.pictureCopies.tidy();
    }
    return deleted;
  }

  async #removeFolder(runtime: RuntimeLink, projectId: string): Promise<void> {
    const { directory } = await runtime.query({ type: 'project.deletion.inspect', projectId });
    if (!directory) throw new Error('Project has no bound directory to move to Trash');
    // An earlier attempt has moved the folder already. Validating it again would fail, as nothing
    // stands at that path any more.
    if (isProjectFolderInTrash(this.#dependencies.applicationDataRoot, projectId, directory)) return;
    // Refusals by the validation are wrapped here as well, with their own message kept for the
    // user.
    await this.#moveToTrash(projectId, directory).catch((cause) => {
      // This failure says itself what helps.
      if (cause.code === ('system_program_missing' satisfies RuntimeErrorCode)) throw cause;
      throw new ProjectFolderNotTrashedError((cause as Error).message, { cause });
    });
  }

  async #moveToTrash(projectId: string, directory: string): Promise<void> {
    const { protectedDirectories, applicationDataRoot, system } = this.#dependencies;
    const folder = await validateProjectTrashTarget({ projectId, directory, protectedDirectories });
    // Noted after the validation, so a refused folder leaves no note, and before the move, so a
    // crash right after it still leaves a trace of the half-done deletion.
    noteProjectDeletion(applicationDataRoot, projectId, directory);
    try {
      await system.moveToTrash(folder);
    } catch (error) {
      // The folder stays, and so does the project, wherever the user moves it.
      forgetProjectDeletion(applicationDataRoot, projectId);
      throw error;
    }
  }
}

function assertProjectId(value: unknown): asserts value is string {
  const isId = typeof value === 'string' && value.length >= 1 && value.length <= maxIdLength;
  if (!isId) throw new Error('Project is invalid');
}
