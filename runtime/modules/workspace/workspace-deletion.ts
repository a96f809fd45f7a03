import type { VevaviWorkspace } from './project-workspace.js';

export interface WorkspaceVevaviDeletionInspection {
  projectId: string;
  /** The folder of the project. */
  projectRoot?: string;
  /** All conversations of the canvas, also those about its nodes. */
  sessionIds: string[];
  /** True when the user works on this canvas. */
  deletingActiveVevavi: boolean;
}

/** What the user is told before a project goes. */
export interface WorkspaceProjectDeletionInspection {
  projectId: string;
  projectName: string;
  directory?: string;
  sessionIds: string[];
}

/**
 * Every operation joins the caller's transaction. Both deletions answer what to open next, and clear the selection when
 * there is nothing. Records of what agents did and made stay; they name sessions that are no more.
 */
export interface WorkspaceDeletionRepository {
  inspectProject(projectId: string): (WorkspaceProjectDeletionInspection & { vevaviIds: string[] }) | undefined;
  inspectVevavi(vevaviId: string): WorkspaceVevaviDeletionInspection | undefined;
  /** Answers a canvas, unless the deleted one was not active. */
  deleteVevaviData(vevaviId: string, inspection: WorkspaceVevaviDeletionInspection): string | undefined;
  /** Notes for the libraries where the files of the canvas are now. */
  moveVevaviFiles(workspace: VevaviWorkspace, targetDirectory: string, timestamp: string): void;
  /** Answers a session. */
  deleteProjectData(projectId: string): string | undefined;
}

/** What becomes of the folder of a deleted canvas. */
export interface WorkspaceVevaviDeletionFilesystem {
  /** True for a folder that holds no files and was never used. */
  isEmpty(workspace: VevaviWorkspace): boolean;
  delete(workspace: VevaviWorkspace): void;
  /** Moves it into the trash of the project. Answers its new place in the project folder. */
  preserve(workspace: VevaviWorkspace): string | undefined;
}
