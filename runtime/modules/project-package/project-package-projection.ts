import type { PortableProjectVevavi } from '../../project-folder/portable-manifests.js';
import type { EditedFile } from '../../project-folder/project-assets.js';
import type { ProjectPackageDescriptor } from '../../project-folder/project-package.js';

export interface ProjectPackageSource {
  id: string;
  name: string;
  /** The working folder of the project. */
  projectRoot: string;
  /** Archived ones too, the oldest first. Without a directory, a canvas has no folder yet. */
  canvases: (Omit<PortableProjectVevavi, 'directory'> & { directory?: string })[];
}

export interface ProjectPackageReconciliationCandidate {
  projectId: string;
  projectRoot: string;
  /** The project has changed since its package was written, or the last try to write it did not succeed. */
  projectionPending: boolean;
  /** The revision of the last package; 0 before the first. */
  projectedRevision: number;
  /** When the last try to write the package began. */
  attemptedAt: string | null;
}

/**
 * How far the package of each project is behind. The database itself marks a package when a row of its project changes;
 * all changes until the next writing share one revision.
 */
export interface ProjectPackageProjectionRepository extends KnownPackages {
  /** Nothing when the project has no folder. */
  getSource(projectId: string): ProjectPackageSource | undefined;
  /** The files will be written soon, so what can be done ahead is begun. */
  prepare(projectId: string): void;
  /** Gives the revision to write. From now on the folder may have a package of this time. */
  begin(projectId: string, timestamp: string): number;
  /** The delivered files that somebody has edited in the folder. */
  listEditedFiles(project: Pick<ProjectPackageSource, 'id' | 'projectRoot'>): EditedFile[];
  /** The files that the manifest of the package names. */
  writeStateArtifacts(input: {
    projectId: string;
    projectRoot: string;
    revision: number;
    updatedAt: string;
    /** Hears which files cannot be looked at, and are left out. */
    onClosed: (relativePaths: readonly string[]) => void;
  }): void;
  complete(projectId: string, revision: number, timestamp: string): void;
  fail(projectId: string, error: string, timestamp: string): void;
  /** Every project with a folder, or the given one. */
  listReconciliationCandidates(projectId?: string): ProjectPackageReconciliationCandidate[];
}

/** What the folder of a project has of it, as the workspace knows it. */
export interface KnownPackages {
  /** Says in packages who has written them. */
  workspaceId(): string;
  /**
   * Whether this workspace has never had the content of the package: another one has written it, or this one after the
   * moment to which its database was put back.
   */
  isUnknown(projectId: string, found: ProjectPackageDescriptor): boolean;
  /** Whether the package has taken in all that this workspace had written. */
  followsOurs(projectId: string, found: ProjectPackageDescriptor): boolean;
  /** Until when the package has taken in what was done here. Nothing when nobody can tell. */
  knowsUntil(projectId: string, found: ProjectPackageDescriptor): string | undefined;
  /** When the packages were written whose content this workspace has, the newest last. */
  listKnownTimes(projectId: string): string[];
  /**
   * Takes it for known, and lets the next one be counted on from it. `takenOverAt` is given when its content is here now.
   * Complete: it says all that the workspace knows.
   */
  adopt(
    projectId: string,
    found: ProjectPackageDescriptor,
    options?: { takenOverAt?: string; isComplete?: boolean },
  ): void;
}

export interface WorkspaceProjectionReconciliationRepository {
  /** Every project that has a folder, with all its canvases. */
  /** All of them, or this one. */
  listProjectsWithFolders(projectId?: string): { projectId: string; projectRoot: string; vevaviIds: string[] }[];
}

/** What looks after the folders of canvases. */
export interface VevaviManifests {
  /** Gives the id of the project, or nothing when there is no such folder now. */
  persistVevaviManifest(vevaviId: string): string | undefined;
  /** Whether the canvas has changed since its manifest was written. */
  isManifestBehind(vevaviId: string): boolean;
  /** Whether there is a manifest that nobody else has written to since then. */
  hasManifestSince(vevaviId: string, time: string): boolean;
}
