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
  /** What a package holds that is written now. */
  holdingsAt(projectId: string, timestamp: string): NonNullable<ProjectPackageDescriptor['holds']>;
  complete(projectId: string, revision: number, written: Pick<ProjectPackageDescriptor, 'updatedAt' | 'holds'>): void;
  fail(projectId: string, error: string, timestamp: string): void;
  /** Every project with a folder, or the given one. */
  listReconciliationCandidates(projectId?: string): ProjectPackageReconciliationCandidate[];
}

/**
 * How a package stands to what is here: it says the same or less, it says more and has all that was done here, or both have
 * changed.
 */
export type PackageStanding = 'same' | 'older' | 'newer' | 'apart';

/** What the folder of a project has of it, as the workspace knows it. */
export interface KnownPackages {
  /** Says in packages who has written them. */
  workspaceId(): string;
  /** Whether the project has anything that was done in another workspace. */
  hasWorkOfOthers(projectId: string): boolean;
  /**
   * Whether this workspace has never had the content of the package: another one has written it, or this one after the
   * moment to which its database was put back.
   */
  isUnknown(projectId: string, found: ProjectPackageDescriptor): boolean;
  compare(projectId: string, found: ProjectPackageDescriptor): PackageStanding;
  /**
   * Notes that the package was set aside. False when one of the same workspace was before, and nothing of it has been taken
   * over since.
   */
  noteSetAside(projectId: string, found: ProjectPackageDescriptor): boolean;
  /** When the packages were written whose content this workspace has, the newest last. */
  listKnownTimes(projectId: string): string[];
  /**
   * Takes it for known, because its content is here, and lets the next one be counted on from it. Complete: it says all that
   * the workspace knows. Unchanged: nobody has worked here since, and the next one is not to be taken for somebody's
   * work.
   */
  adopt(
    projectId: string,
    found: ProjectPackageDescriptor,
    options?: { isComplete?: boolean; isUnchanged?: boolean },
  ): void;
  /** Called before a removed project comes back, which has what its folder says, and nothing of before. */
  forget(projectId: string): void;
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
  /** Whether the canvas has a manifest of its last change, and nobody else has written to it since that time. */
  hasManifestSince(vevaviId: string, time: string): boolean;
}
