import type { ProjectFolderInput } from '../../../shared/contracts/workspace.js';
import type { PortableProjectManifest } from '../../project-folder/portable-manifests.js';
import type { SessionActivationResult } from '../conversation/session-records.js';
import type { VevaviWorkspace } from './project-workspace.js';

/* What projects and canvases need of the modules that stand on this one. */

export interface VevaviFolders {
  /** Makes what is missing of the folder. Nothing when the project has none. */
  get(vevaviId: string): VevaviWorkspace | undefined;
  /** Brings the manifest in the folder up to date. */
  persist(vevaviId: string): void;
  /** Writes the folder of what is committed: when it cannot be written, the next change or start does it. */
  tryToPersist(vevaviId: string): void;
}

export interface VevaviMeasurements {
  /** Forgets how large the cards of the canvas were drawn. */
  clearVevavi(vevaviId: string): void;
}

export interface ProjectPackages {
  /** Writes the package of the project at once, if it has a folder and that can be written. */
  persistProjectPackage(projectId: string): void;
  /** Writes what the folder does not have yet. Fails when something would be lost with the project. */
  completeProjectFolder(projectId: string): void;
  /** The project whose package was last written into this folder, whatever its place was then. */
  findLastPackage(projectRoot: string): string | undefined;
}

export interface ProjectMaterials {
  /** Lets the project keep in its folder what is left in its library alone. */
  countKeptMaterials(projectId: string): void;
}

export interface PortableProjectRestoreInput {
  name: string;
  folderInput: ProjectFolderInput;
  manifest: PortableProjectManifest;
  options?: {
    /** Restores the canvases into this project. */
    existingProjectId?: string;
    /** False leaves the active selection alone. */
    activate?: boolean;
  };
}

export interface PortableProjects {
  /**
   * Where the folder has a newer package than the workspace knows, the project becomes what that says. False while its files
   * are on their way.
   */
  takeOverNewer(projectId: string): boolean;
  restore(input: PortableProjectRestoreInput): SessionActivationResult;
}
