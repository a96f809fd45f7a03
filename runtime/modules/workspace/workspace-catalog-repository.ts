import type { ProjectFolderInput } from '../../../shared/contracts/workspace.js';
import type { SessionActivationResult } from '../conversation/session-records.js';
import type { SessionSelection } from '../conversation/session-selection.js';

export interface ProjectInsert {
  id: string;
  name: string;
  createdAt: string;
}

export interface ProjectFolderInsert extends ProjectFolderInput {
  id: string;
  projectId: string;
  createdAt: string;
}

export interface VevaviInsert {
  id: string;
  projectId: string;
  title: string;
  createdAt: string;
}

/**
 * The rows of projects, their folders and their canvases, and the metadata of the workspace. Every operation joins the
 * caller's transaction; a change that answers a boolean tells whether there was such a row in a state that allows it.
 */
export interface WorkspaceCatalogRepository extends SessionSelection {
  /** Takes the id of a canvas or of one of its sessions. */
  resolveVevaviId(sessionOrVevaviId: string): string | undefined;

  /** What to open for a folder that a project has already. Nothing when all its canvases are archived. */
  findWorkspaceByFolderPath(path: string): SessionActivationResult | undefined;
  /** Finds a project without canvases, too. */
  findProjectIdByFolderPath(path: string): string | undefined;
  /** The oldest first, with the names of the projects. */
  /** The projects that these ids name, be they of a project, a canvas or a conversation. */
  findProjectsOf(ids: readonly string[]): string[];
  /** The projects in which a task is under way, or was when the last process ended. */
  listProjectsAtWork(): string[];
  /** The folders of all projects, or of this one. */
  listProjectFolders(projectId?: string): { projectId: string; path: string; name: string }[];
  getProjectRoot(projectId: string): string | undefined;
  projectHasFolder(projectId: string): boolean;
  /** False, and nothing changes, when the project has a folder or the folder a project. */
  insertProjectFolder(folder: ProjectFolderInsert): boolean;
  /** Lets every stored path into the folder follow it. Nothing on disk changes. */
  moveProjectFolder(projectId: string, path: string, timestamp: string): void;

  projectExists(projectId: string): boolean;
  /** Archived canvases count. */
  projectHasVevavi(projectId: string): boolean;
  insertProject(project: ProjectInsert): void;
  renameProject(projectId: string, name: string, timestamp: string): boolean;
  touchProject(projectId: string, timestamp: string): void;

  vevaviExists(vevaviId: string): boolean;
  getVevaviLifecycle(vevaviId: string): { projectId: string; archived: boolean } | undefined;
  /** The canvases of all projects, in the order in which pages list them. */
  listActiveVevaviIds(): string[];
  /** The folders that canvases of the project have, also when one is missing on disk. */
  listProjectDirectories(projectId: string): string[];
  insertVevavi(vevavi: VevaviInsert): void;
  setVevaviDirectory(vevaviId: string, directory: string): void;
  renameVevavi(vevaviId: string, title: string, timestamp: string): boolean;
  setVevaviPinned(vevaviId: string, pinnedAt: string | null, timestamp: string): boolean;
  /** Takes its pin away. `null` brings the canvas back. */
  setVevaviArchived(vevaviId: string, archivedAt: string | null, timestamp: string): void;
  touchVevaviAndProject(vevaviId: string, timestamp: string): void;
  sessionBelongsToVevavi(sessionId: string, vevaviId: string): boolean;
  /** An agent works in it, waits its turn or waits for the user, or a command runs. */
  hasActiveVevaviTask(vevaviId: string): boolean;
}
