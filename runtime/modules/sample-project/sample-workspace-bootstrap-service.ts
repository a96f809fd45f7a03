import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { systemLanguages } from '../../../packages/desktop-shell/system/user-environment.js';
import { isNativePathInside } from '../../../platform/native-path.js';
import { renameSync } from '../../../platform/rename.js';
import { type AppLocale, resolveLocale } from '../../../shared/copy/locale.js';
import { projectAssetsInvalid } from '../../project-folder/project-assets.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import type { SessionActivationService } from '../conversation/session-activation-service.js';
import { activeSessionKey } from '../conversation/session-selection.js';
import type { ProjectDeletionService } from '../workspace/project-deletion-service.js';
import type { WorkspaceCatalogRepository } from '../workspace/workspace-catalog-repository.js';
import { removeLegacySampleProject } from './legacy-sample.js';
import { repairSampleAssets } from './repair-sample-assets.js';
import { SAMPLE_PROJECT_FOLDER_NAME } from './sample-project.js';
import type { SampleProjectMaker } from './sample-project-maker.js';
import { asideOf, readSampleTemplate, removeSampleLeftovers, type SampleTemplate } from './sample-template.js';
import { findSeededPictures } from './sample-vevavi-seeder.js';
import { seededVevavies } from './seeded-vevavies.js';
import type { SQLiteSampleWorkspaceRepository } from './sqlite-sample-workspace-repository.js';

export interface SampleWorkspaceDependencies {
  catalog: WorkspaceCatalogRepository;
  repository: SQLiteSampleWorkspaceRepository;
  maker: SampleProjectMaker;
  projectDeletion: Pick<ProjectDeletionService, 'deleteAsItIs'>;
  activation: SessionActivationService;
  assetFabric: Pick<AssetFabricGateway, 'getVersion' | 'listAvailableReplicas' | 'recordAvailableFileReplica'>;
  /** Where the application has its sample. Absent when the workspace is to have none. */
  sampleVevaviRoot?: string;
  managedProjectsRoot?: string;
}

/** Set once the workspace has had a project. */
const initializedKey = 'workspace_initialized';
const installedKey = 'sample_project';

interface InstalledSample {
  projectId: string;
  /** The release of the package from which the sample came. */
  release: string;
  /** The state of the sample when it was new. Absent once the user has worked in it. */
  state?: string;
}

/** The releases of samples without a package of this build, which any package replaces. */
const emptyRelease = 'empty';
const picturesRelease = 'pictures';
const unknownRelease = 'unknown';

/** Gives a workspace its sample project. Whatever goes wrong with that, the application starts. */
export class SampleWorkspaceBootstrapService {
  readonly #deps: SampleWorkspaceDependencies;

  constructor(deps: SampleWorkspaceDependencies) {
    this.#deps = deps;
  }

  run(): void {
    const { catalog, repository, sampleVevaviRoot } = this.#deps;
    try {
      const hadLegacySample = removeLegacySampleProject(this.#deps);
      // Who has deleted every project wants none.
      const wantsNone = !repository.hasSessions() && catalog.getMetadata(initializedKey) === '1';
      if (wantsNone && !hadLegacySample) return;
      if (sampleVevaviRoot !== undefined) this.#ensureSampleProject(sampleVevaviRoot);
      if (repository.hasSessions()) catalog.setMetadata(initializedKey, '1');
    } catch (error) {
      reportFailure(error);
    }
  }

  /** Finds files again that were away when somebody wanted to read them. Gives the number of those that are back. */
  repairSampleAssetReplicas(): number {
    const { catalog, repository, assetFabric } = this.#deps;
    try {
      const projectId = this.#installed()?.projectId;
      if (projectId === undefined || !catalog.projectHasFolder(projectId)) return 0;
      return repairSampleAssets(assetFabric, repository.listAssetReplicaCandidates(projectId));
    } catch (error) {
      reportFailure(error);
      return 0;
    }
  }

  /** The language in which the user reads the application, as far as that is known before its first window. */
  #locale(): AppLocale {
    const preferred = this.#deps.catalog.getMetadata('app_locale');
    return resolveLocale({ preferred, systemLanguages: systemLanguages(), fallbackLocale: 'en-US' });
  }

  #ensureSampleProject(sampleVevaviRoot: string): void {
    const { managedProjectsRoot } = this.#deps;
    const activate = this.#isToBeSelected();
    try {
      const template =
        managedProjectsRoot === undefined ? undefined : readSampleTemplate(join(sampleVevaviRoot, this.#locale()));
      if (template) {
        removeSampleLeftovers(managedProjectsRoot!);
        const make = () => this.#install(template, managedProjectsRoot!, activate);
        this.#ensureRelease(template.release, make, activate);
        return;
      }
    } catch (error) {
      console.warn(
        '[Runtime] Packaged sample Project restore failed; using an empty sample Project:',
        safeSampleProjectDiagnostic(error),
      );
    }
    this.#ensurePlainSample(sampleVevaviRoot, activate);
  }

  /**
   * Makes a plain sample, until an application with a whole one starts. Beside other work, empty canvases would be of
   * no use.
   */
  #ensurePlainSample(picturesRoot: string, activate: boolean): void {
    const installed = this.#installed();
    const hasPictures = seededVevavies.some((vevavi) => findSeededPictures(picturesRoot, vevavi));
    const release = hasPictures ? picturesRelease : emptyRelease;
    const isOfUse = installed
      ? installed.release === emptyRelease
      : hasPictures || !this.#deps.repository.hasSessions();
    if (!isOfUse) return;
    const make = () => this.#rememberNew(this.#deps.maker.createEmptySampleProject(picturesRoot, activate), release);
    this.#ensureRelease(release, make, activate);
  }

  #ensureRelease(release: string, make: () => void, activate: boolean): void {
    const installed = this.#installed();
    if (!installed) make();
    else if (installed.release !== release) this.#replace(installed, release, make, activate);
  }

  #install(template: SampleTemplate, managedProjectsRoot: string, activate: boolean): void {
    const { projectId, isNew } = this.#deps.maker.restorePackagedSampleProject(template, managedProjectsRoot, activate);
    if (isNew) this.#rememberNew(projectId, template.release);
    else this.#remember(this.#describeUnknown(projectId));
  }

  /** A project in which the user has done anything stays as it is. */
  #replace(installed: InstalledSample, release: string, make: () => void, activate: boolean): void {
    const { catalog, repository, maker, projectDeletion, activation } = this.#deps;
    const { projectId, state } = installed;
    if (state === undefined || repository.readProjectState(projectId) !== state) {
      this.#remember({ projectId, release });
      return;
    }
    const folder = catalog.getProjectRoot(projectId);
    const selected = catalog.getMetadata(activeSessionKey);
    // A process that ends before the new one is there must not look like a user who wants none.
    catalog.setMetadata(initializedKey, '');
    const sessionIds = repository.listSessionIds(projectId);
    projectDeletion.deleteAsItIs(projectId);
    // The next sample brings the same conversations, and pages keep by these ids what the user has written and not sent.
    repository.releaseSessionIds(sessionIds);
    try {
      if (folder === undefined) make();
      else replaceFolder(folder, make, () => this.#rememberNew(maker.open(folder, activate), installed.release));
    } finally {
      if (!activate && selected) activation.activateSession(selected);
    }
  }

  /** True when nothing else is open, or an earlier sample. */
  #isToBeSelected(): boolean {
    const { catalog } = this.#deps;
    const selected = catalog.getMetadata(activeSessionKey);
    const activation = selected ? catalog.getSessionActivation(selected) : undefined;
    return !activation || activation.projectId === this.#installed()?.projectId;
  }

  #installed(): InstalledSample | undefined {
    const { catalog, repository } = this.#deps;
    const stored = catalog.getMetadata(installedKey);
    if (stored) {
      const installed = JSON.parse(stored) as InstalledSample;
      return catalog.projectExists(installed.projectId) ? installed : undefined;
    }
    // Earlier builds took no note, nor does a process that ends too soon.
    const earlier = repository.findProjectByName(SAMPLE_PROJECT_FOLDER_NAME);
    return earlier && this.#describeUnknown(earlier.projectId);
  }

  /** A folder that the user has chosen is never ours, whatever lies in it. */
  #describeUnknown(projectId: string): InstalledSample {
    const { catalog, repository, managedProjectsRoot } = this.#deps;
    const folder = catalog.getProjectRoot(projectId);
    const isOurs = folder === undefined || (!!managedProjectsRoot && isNativePathInside(managedProjectsRoot, folder));
    const isAsMade = isOurs && repository.isAsMade(projectId, folder ?? null);
    return {
      projectId,
      release: unknownRelease,
      ...(isAsMade && { state: repository.readProjectState(projectId) }),
    };
  }

  #rememberNew(projectId: string, release: string): void {
    this.#remember({ projectId, release, state: this.#deps.repository.readProjectState(projectId) });
  }

  #remember(installed: InstalledSample): void {
    this.#deps.catalog.setMetadata(installedKey, JSON.stringify(installed));
  }
}

/** The old folder comes back when the new one cannot be made. */
function replaceFolder(folder: string, make: () => void, reopen: () => void): void {
  const aside = asideOf(folder);
  try {
    renameSync(folder, aside);
    make();
  } catch (error) {
    if (existsSync(aside) && !existsSync(folder)) renameSync(aside, folder);
    reopen();
    throw error;
  }
  rmSync(aside, { recursive: true, force: true });
}

/** Says what went wrong without naming folders of this machine, as most messages would. */
function safeSampleProjectDiagnostic(error: unknown): string {
  if (!(error instanceof Error)) return 'Unknown failure';
  const { code } = error as { code?: unknown };
  if (code === projectAssetsInvalid) return error.message;
  return typeof code === 'string' ? `${error.name} (${code})` : error.name;
}

function reportFailure(error: unknown): void {
  console.warn('[Agent Runtime] The sample project could not be prepared; the next start tries again', error);
}
