import type { ProjectFolderInput } from '../../../shared/contracts/workspace.js';

/**
 * The renaming of a canvas folder, as the journal keeps it. `planned`: the folder may have moved or not. `moved`: it
 * lies at the target, but the catalog still names the source. The other phases are final.
 */
export interface WorkspaceVevaviPathOperation {
  id: string;
  vevaviId: string;
  projectId: string;
  sourceTitle: string;
  targetTitle: string;
  /** Directories are relative to the project folder. */
  sourceDirectory: string;
  targetDirectory: string;
  /** Where the folder waits when only the letter case of its name changes. */
  stagingDirectory?: string;
  phase: 'planned' | 'moved' | 'completed' | 'failed';
}

/** A canvas that has a folder. */
export interface WorkspaceVevaviPathRecord {
  vevaviId: string;
  projectId: string;
  projectRoot: string;
  title: string;
  directory: string;
  archived: boolean;
  hasActiveTask: boolean;
}

export interface WorkspaceVevaviPathPlan {
  targetDirectory: string;
  stagingDirectory: string;
  targetTitle: string;
}

/** Every operation joins the caller's transaction. */
export interface WorkspaceVevaviPathOperationRepository {
  /** The run that asks does not count as an active task. */
  getVevavi(vevaviId: string, askingRunId?: string): WorkspaceVevaviPathRecord | undefined;
  /** The oldest first, archived ones included. */
  /** The canvases of all projects, or of this one. */
  listVevavies(projectId?: string): WorkspaceVevaviPathRecord[];
  /** The renamings that a crash or a failure left unfinished, the oldest first. */
  listRecoverableOperations(): WorkspaceVevaviPathOperation[];
  /** Refused while another operation of the canvas is unfinished. */
  insertOperation(operation: WorkspaceVevaviPathOperation, timestamp: string): void;
  markMoved(operationId: string, timestamp: string): void;
  /** Renames the canvas and changes every stored path into its folder. */
  applyRename(operation: WorkspaceVevaviPathOperation, timestamp: string): void;
  complete(operationId: string, timestamp: string): void;
  fail(operationId: string, error: string, timestamp: string): void;
}

export interface WorkspaceVevaviPathFilesystem {
  /** Makes the folder of a new canvas, which takes the name of the folder as its title. */
  allocate(input: {
    projectRoot: string;
    title: string;
    /** Folders of other canvases, which may be missing on disk. */
    reservedDirectories?: readonly string[];
  }): { directory: string; title: string };
  /** Whether the folder is called like the canvas. */
  isReadableDirectory(vevavi: WorkspaceVevaviPathRecord): boolean;
  plan(input: {
    operationId: string;
    projectRoot: string;
    targetTitle: string;
    currentDirectory: string;
    occupiedDirectories: readonly string[];
  }): WorkspaceVevaviPathPlan;
  /** Brings the folder to the target, wherever a crash left it. */
  finishMove(projectRoot: string, operation: WorkspaceVevaviPathOperation): void;
  /** Brings the folder back to the source. */
  compensateMove(projectRoot: string, operation: WorkspaceVevaviPathOperation): void;
}

export interface ManagedProjectDirectoryAllocator {
  /** Says which folder it is about to make. */
  allocate(
    projectName: string,
    announce: (path: string) => void,
  ): {
    folder: ProjectFolderInput;
    /** Removes the new folder while it holds nothing but folders, and tells whether it did. */
    rollbackIfEmpty(): boolean;
  };
  /** Removes a folder that an earlier process has announced, if there is one that holds nothing but folders. */
  removeAbandoned(path: string): void;
}
