import { existsSync } from 'node:fs';
import { projectPackageVersion } from '../../../shared/compatibility/data-format-versions.js';
import { writeJsonAtomic } from '../../project-folder/atomic-files.js';
import {
  type PortableProjectManifest,
  readPortableProjectManifest,
  vevaviManifestFileName,
} from '../../project-folder/portable-manifests.js';
import { projectAssetManifestExists } from '../../project-folder/project-assets.js';
import {
  projectAssetManifestRelativePath,
  projectManifestRelativePath,
  projectSessionsDirectory,
  projectStateDatabaseRelativePath,
} from '../../project-folder/project-package.js';
import {
  canonicalProjectRoot,
  ensureProjectWorkspace,
  resolveProjectPath,
} from '../../project-folder/project-paths.js';
import {
  type ProjectTranscriptReconciliation,
  reconcileProjectTranscripts,
} from '../conversation/reconcile-project-transcripts.js';
import type { MaintenanceOptions } from '../workspace/project-workspace.js';
import type {
  ProjectPackageProjectionRepository,
  ProjectPackageReconciliationCandidate,
  ProjectPackageSource,
  VevaviManifests,
} from './project-package-projection.js';
import { restoreFilesOnFailure } from './restore-files-on-failure.js';

export interface ProjectPackageProjectionDependencies extends Omit<ProjectTranscriptReconciliation, 'projectId'> {
  repository: ProjectPackageProjectionRepository;
  vevaviFolders: VevaviManifests;
  now: () => string;
}

/** Writes into the folder of a project what another installation needs to open it. */
export class ProjectPackageProjectionService {
  readonly #deps: ProjectPackageProjectionDependencies;

  constructor(deps: ProjectPackageProjectionDependencies) {
    this.#deps = deps;
  }

  /** Called after the commit of a change: what is rolled back must not travel. Nothing for a project without folder. */
  persist(projectId: string): void {
    const source = this.#deps.repository.getSource(projectId);
    if (!source) return;
    try {
      // First: made anew, the folder of a drive that is not connected would count as emptied by the user.
      canonicalProjectRoot(source.projectRoot);
      ensureProjectWorkspace(source.projectRoot);
      this.#completeVevavies(source);
      // Before the revision is taken, because it writes rows of the package.
      reconcileProjectTranscripts({ ...this.#deps, projectId });
      this.#write(projectId);
    } catch (error) {
      this.recordFailure(projectId, error);
      throw error;
    }
  }

  /**
   * Writes every package that is behind, except where the folder is away. A failure does not stop the others;
   * `failOnError` throws all of them at the end.
   */
  reconcile({ onFailure, failOnError = false }: MaintenanceOptions & { failOnError?: boolean } = {}): void {
    const failures: { projectId: string; error: unknown }[] = [];
    for (const candidate of this.#deps.repository.listReconciliationCandidates()) {
      const { projectId, projectRoot } = candidate;
      if (!existsSync(projectRoot) || !isBehind(candidate)) continue;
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

  /** For what fails around the package, too: the next start writes it again. */
  recordFailure(projectId: string, error: unknown): void {
    const { repository, now } = this.#deps;
    try {
      repository.fail(projectId, error instanceof Error ? error.message.slice(0, 2_000) : String(error), now());
    } catch {
      // As on a full disk, and the caller knows of the first failure. The package counts as behind all the same.
    }
  }

  /** Readers refuse a package when it lists a canvas that has no manifest. */
  #completeVevavies({ projectRoot, canvases }: ProjectPackageSource): void {
    for (const { id, directory } of canvases) {
      const isComplete =
        directory !== undefined &&
        existsSync(resolveProjectPath(projectRoot, `${directory}/${vevaviManifestFileName}`));
      if (!isComplete) this.#deps.vevaviFolders.persistVevaviManifest(id);
    }
  }

  #write(projectId: string): void {
    const { repository, now } = this.#deps;
    const { projectRoot, ...project } = repository.getSource(projectId)!;
    const updatedAt = now();
    const revision = repository.begin(projectId, updatedAt);
    const pathOf = (relativePath: string) => resolveProjectPath(projectRoot, relativePath);
    restoreFilesOnFailure([projectStateDatabaseRelativePath, projectAssetManifestRelativePath].map(pathOf), () => {
      repository.writeStateArtifacts({ projectId, projectRoot, revision, updatedAt });
      // Last, because it says which revision the others must have.
      writeJsonAtomic(pathOf(projectManifestRelativePath), projectManifest(project, revision, updatedAt));
    });
    repository.complete(projectId, revision, updatedAt);
  }
}

function projectManifest(
  { id, name, canvases }: Omit<ProjectPackageSource, 'projectRoot'>,
  checkpointRevision: number,
  updatedAt: string,
) {
  return {
    schema: 'ambrel.project.v2',
    id,
    name,
    package: {
      version: projectPackageVersion,
      checkpointRevision,
      stateDatabase: projectStateDatabaseRelativePath,
      sessionsDirectory: projectSessionsDirectory,
      assetManifest: projectAssetManifestRelativePath,
      updatedAt,
    },
    canvases: canvases as PortableProjectManifest['canvases'],
  } satisfies PortableProjectManifest;
}

/** Also when its files are of an older build. What cannot be read is written anew. */
function isBehind({ projectRoot, projectionPending }: ProjectPackageReconciliationCandidate): boolean {
  if (projectionPending) return true;
  try {
    if (!projectAssetManifestExists(projectRoot)) return true;
    const manifest = readPortableProjectManifest(projectRoot);
    return manifest?.schema !== 'ambrel.project.v2' || manifest.package.version !== projectPackageVersion;
  } catch {
    return true;
  }
}
