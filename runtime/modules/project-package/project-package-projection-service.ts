import { existsSync } from 'node:fs';
import { projectPackageVersion } from '../../../shared/compatibility/data-format-versions.js';
import { DomainError } from '../../kernel/domain-error.js';
import { writeJsonAtomic } from '../../project-folder/atomic-files.js';
import type { PortableProjectManifest } from '../../project-folder/portable-manifests.js';
import type { EditedFile } from '../../project-folder/project-assets.js';
import { ensureProjectWorkspace } from '../../project-folder/project-folders.js';
import {
  type ProjectPackageDescriptor,
  projectAssetManifestRelativePath,
  projectManifestRelativePath,
  projectSessionsDirectory,
  projectStateDatabaseRelativePath,
} from '../../project-folder/project-package.js';
import { isFolderAway, resolveProjectPath } from '../../project-folder/project-paths.js';
import {
  findProjectPackage,
  isClosedFolder,
  requireProjectFolder,
} from '../../project-folder/require-project-folder.js';
import {
  type ProjectTranscriptReconciliation,
  reconcileProjectTranscripts,
} from '../conversation/reconcile-project-transcripts.js';
import type { MaintenanceOptions } from '../workspace/project-workspace.js';
import {
  hasJustArrived,
  hasLastPackage,
  hasPresentPackage,
  hasUntouchedPackage,
  hasWholePackage,
  readPresentManifest,
} from './package-files.js';
import type {
  ProjectPackageProjectionRepository,
  ProjectPackageSource,
  VevaviManifests,
} from './project-package-projection.js';
import { restoreFilesOnFailure } from './restore-files-on-failure.js';
import type { SharedFolderService } from './shared-folder-service.js';

export interface ProjectPackageProjectionDependencies extends Omit<ProjectTranscriptReconciliation, 'projectId'> {
  repository: ProjectPackageProjectionRepository;
  vevaviFolders: VevaviManifests;
  sharedFolders: Pick<SharedFolderService, 'mayWrite'>;
  /** Hears which files of the folder cannot be read, and are left out of the package. */
  onClosed: (projectId: string, relativePaths: readonly string[]) => void;
  /** Brings what somebody has edited in the folder into the library, and keeps the originals. */
  keepEditedFiles: (project: { projectId: string; projectRoot: string }, files: readonly EditedFile[]) => void;
  now: () => string;
}

/** Writes into the folder of a project what another installation needs to open it. */
export class ProjectPackageProjectionService {
  readonly #deps: ProjectPackageProjectionDependencies;
  /** Projects whose folder may be out of date in any place, because something could not be written there. */
  readonly #failed = new Set<string>();

  constructor(deps: ProjectPackageProjectionDependencies) {
    this.#deps = deps;
  }

  /** Called when the package will be written soon, if it is behind. */
  prepare(projectId: string): void {
    const { repository } = this.#deps;
    if (repository.listReconciliationCandidates(projectId)[0]?.projectionPending) repository.prepare(projectId);
  }

  /**
   * Called after the commit of a change: what is rolled back must not travel. Nothing for a project without folder. False
   * while somebody else's changes are on their way into the folder: then it is to be left alone.
   */
  persist(projectId: string): boolean {
    const { repository, sharedFolders } = this.#deps;
    const projectRoot = repository.getSource(projectId)?.projectRoot;
    if (projectRoot === undefined) return true;
    try {
      // First: made anew, the folder of a drive that is not connected would count as emptied by the user.
      requireProjectFolder({ projectId, projectRoot });
      ensureProjectWorkspace(projectRoot);
      if (!sharedFolders.mayWrite(projectId)) return false;
      const source = repository.getSource(projectId)!;
      this.#completeVevavies(source);
      // These come before the revision is taken, because they write rows of the package.
      reconcileProjectTranscripts({ ...this.#deps, projectId });
      const edited = repository.listEditedFiles(source);
      if (edited.length > 0) this.#deps.keepEditedFiles({ projectId, projectRoot }, edited);
      this.#write(projectId);
      this.#failed.delete(projectId);
      return true;
    } catch (error) {
      this.recordFailure(projectId, error);
      throw error;
    }
  }

  /**
   * Gives the folders of an earlier release their first content that have never had any: empty, they would count as those
   * of drives that are not connected.
   */
  beginUnwrittenFolders({ projectId: only, onFailure }: MaintenanceOptions = {}): void {
    for (const candidate of this.#deps.repository.listReconciliationCandidates(only)) {
      const { projectId, projectRoot, projectedRevision } = candidate;
      if (projectedRevision > 0 || !existsSync(projectRoot) || !isFolderAway(projectRoot)) continue;
      try {
        ensureProjectWorkspace(projectRoot);
      } catch (error) {
        onFailure?.({ projectId, error });
      }
    }
  }

  /**
   * The time when the package was written. Nothing when the project has changed since, or the folder has another
   * package.
   */
  wholeSince(projectId: string): string | undefined {
    const [candidate] = this.#deps.repository.listReconciliationCandidates(projectId);
    const isWhole = candidate && !candidate.projectionPending && hasWholePackage(candidate);
    return isWhole ? (candidate.attemptedAt ?? undefined) : undefined;
  }

  /**
   * Leaves a package alone that says all. What others make of its files is no reason to write it anew: where the folder is
   * shared, these come one after the other, and that would be a change beside theirs.
   */
  persistIfBehind(projectId: string): boolean {
    const [candidate] = this.#deps.repository.listReconciliationCandidates(projectId);
    return !candidate || (!candidate.projectionPending && hasLastPackage(candidate)) || this.persist(projectId);
  }

  /**
   * Called at the start, where packages are mended, too. Most are as they should be, and writing all would take long. In a
   * shared folder the pictures that a colleague has retouched may come before his package.
   */
  persistUnlessWhole(projectId: string): boolean {
    const { repository } = this.#deps;
    const [candidate] = repository.listReconciliationCandidates(projectId);
    const isSaid = candidate && !candidate.projectionPending && hasUntouchedPackage(candidate);
    const isWhole = isSaid && (repository.hasWorkOfOthers(projectId) || hasWholePackage(candidate, hasJustArrived));
    return isWhole || this.persist(projectId);
  }

  /** Fails when the folder lacks something and cannot be written. One that is away may have all. */
  complete(projectId: string): void {
    const [candidate] = this.#deps.repository.listReconciliationCandidates(projectId);
    if (!candidate) return;
    if (isClosedFolder(candidate) ? !candidate.projectionPending : this.#isUntouched(projectId)) return;
    // Nobody will be there to mend what is damaged.
    this.#failed.add(projectId);
    if (!this.persist(projectId)) {
      throw new DomainError(
        'project_folder_unavailable',
        'Changes from elsewhere are still on their way into the folder',
      );
    }
  }

  #isUntouched(projectId: string): boolean {
    const { repository, vevaviFolders } = this.#deps;
    const time = this.wholeSince(projectId);
    const canvases = repository.getSource(projectId)?.canvases ?? [];
    return time !== undefined && canvases.every(({ id }) => vevaviFolders.hasManifestSince(id, time));
  }

  /** The project whose package was last written into this folder, whatever its place was then. */
  findLastPackage(projectRoot: string): string | undefined {
    const manifest = readPresentManifest(projectRoot);
    if (!manifest) return undefined;
    const { id: projectId, package: found } = manifest;
    const { repository } = this.#deps;
    const [candidate] = repository.listReconciliationCandidates(projectId);
    // Others who have the project count its packages, too, and may have come as far.
    const lastTime = repository.listKnownTimes(projectId).at(-1) ?? found.updatedAt;
    const isLast = candidate?.projectedRevision === found.checkpointRevision && lastTime === found.updatedAt;
    return isLast ? projectId : undefined;
  }

  /**
   * The projects whose package is behind, but for those whose folder is away. With `onlyChanged` nobody looks for packages
   * that are missing.
   */
  listBehind({ projectId: only, onlyChanged = false }: { projectId?: string; onlyChanged?: boolean } = {}): string[] {
    return this.#deps.repository
      .listReconciliationCandidates(only)
      .filter(
        ({ projectRoot, projectionPending }) => projectionPending || !(onlyChanged || hasPresentPackage(projectRoot)),
      )
      .filter((project) => !isClosedFolder(project))
      .map(({ projectId }) => projectId);
  }

  /**
   * Writes every package that is behind, except where the folder is away. A failure does not stop the others;
   * `failOnError` throws all of them at the end.
   */
  reconcile({
    projectId: only,
    onFailure,
    failOnError = false,
    onlyChanged,
  }: MaintenanceOptions & { failOnError?: boolean; onlyChanged?: boolean } = {}): void {
    const failures: { projectId: string; error: unknown }[] = [];
    for (const projectId of this.listBehind({ projectId: only, onlyChanged })) {
      try {
        this.persist(projectId);
      } catch (error) {
        failures.push({ projectId, error });
        onFailure?.({ projectId, error });
      }
    }
    if (!failOnError || failures.length === 0) return;
    throw new AggregateError(
      failures.map(({ error }) => error),
      `Project Package projection migration failed: ${failures.map(({ projectId }) => projectId).join(', ')}`,
    );
  }

  /** Called when the start could not look after the folder: what an earlier process has missed there is made up for later. */
  passOver(projectId: string): void {
    this.#failed.add(projectId);
  }

  /** Notes a failure, also one around the package: the next start writes it again. */
  recordFailure(projectId: string, error: unknown): void {
    const { repository, now } = this.#deps;
    this.#failed.add(projectId);
    try {
      repository.fail(projectId, error instanceof Error ? error.message.slice(0, 2_000) : String(error), now());
    } catch {
      // The disk may be full, and the caller knows of the first failure. The package counts as behind all the same.
    }
  }

  /** Readers refuse a package when a canvas that it lists has no manifest, or one that does not fit. */
  #completeVevavies({ id: projectId, projectRoot, canvases }: ProjectPackageSource): void {
    const { vevaviFolders } = this.#deps;
    const time = findProjectPackage({ projectId, projectRoot })?.updatedAt;
    for (const { id } of canvases) {
      const isComplete = !this.#failed.has(projectId) && time !== undefined && vevaviFolders.hasManifestSince(id, time);
      if (!isComplete || vevaviFolders.isManifestBehind(id)) vevaviFolders.persistVevaviManifest(id);
    }
  }

  #write(projectId: string): void {
    const { repository, now } = this.#deps;
    const source = repository.getSource(projectId)!;
    const { projectRoot } = source;
    const updatedAt = now();
    const holds = repository.holdingsAt(projectId, updatedAt);
    const revision = repository.begin(projectId, updatedAt);
    const pathOf = (relativePath: string) => resolveProjectPath(projectRoot, relativePath);
    restoreFilesOnFailure([projectStateDatabaseRelativePath, projectAssetManifestRelativePath].map(pathOf), () => {
      const onClosed = (paths: readonly string[]) => this.#deps.onClosed(projectId, paths);
      repository.writeStateArtifacts({ projectId, projectRoot, revision, updatedAt, onClosed });
      // Last, because it says which revision the others must have.
      const writtenBy = repository.workspaceId();
      const follows = repository.listKnownTimes(projectId).filter((time) => time !== updatedAt);
      writeJsonAtomic(
        pathOf(projectManifestRelativePath),
        projectManifest(source, { checkpointRevision: revision, updatedAt, writtenBy, follows, holds }),
      );
    });
    repository.complete(projectId, revision, { updatedAt, holds });
  }
}

function projectManifest(
  { id, name, canvases }: ProjectPackageSource,
  written: Pick<ProjectPackageDescriptor, 'checkpointRevision' | 'updatedAt' | 'writtenBy' | 'follows' | 'holds'>,
) {
  return {
    schema: 'ambrel.project.v2',
    id,
    name,
    package: {
      version: projectPackageVersion,
      stateDatabase: projectStateDatabaseRelativePath,
      sessionsDirectory: projectSessionsDirectory,
      assetManifest: projectAssetManifestRelativePath,
      ...written,
    },
    canvases: canvases as PortableProjectManifest['canvases'],
  } satisfies PortableProjectManifest;
}
