import { statSync } from 'node:fs';
import { PackageParts } from '../../project-folder/package-parts.js';
import { readPortableProjectManifest } from '../../project-folder/portable-manifests.js';
import { type ProjectPackageDescriptor, projectManifestRelativePath } from '../../project-folder/project-package.js';
import { resolveProjectPath } from '../../project-folder/project-paths.js';
import type { ProjectManifestWithPackage } from '../../project-folder/project-state-reader.js';
import { findProjectPackage } from '../../project-folder/require-project-folder.js';
import type { WorkspaceCatalogRepository } from '../workspace/workspace-catalog-repository.js';
import { filesOnTheirWay } from './files-on-their-way.js';
import { keepProjectCopy } from './keep-project-copy.js';
import { type PortableProject, readProjectOfPackage } from './portable-project.js';
import type { KnownPackages } from './project-package-projection.js';

export interface SharedFolderDependencies {
  catalog: Pick<WorkspaceCatalogRepository, 'getProjectRoot'>;
  knownPackages: KnownPackages;
  /** Where the files of the cards lie that this workspace has, relative to the project. */
  listCardPaths(projectId: string): string[];
  /** Makes the project what the package says. False where work under way would lose its conversation. */
  replace(project: PortableProject, manifest: ProjectManifestWithPackage): boolean;
  /** A package that says less than ours has taken its place. */
  requestPackage(projectId: string): void;
  /** Hears that the project is another one now, also where nobody has asked for it. */
  onTakenOver(projectId: string): void;
  /** Hears where the package lies that somebody else has written while this workspace had changes of its own. */
  onSetAside(projectId: string, path: string, found: ProjectPackageDescriptor): void;
  /** Hears of a package that cannot be read, and so is left as it is. */
  onUnreadable(projectId: string, path: string, found: ProjectPackageDescriptor): void;
  isInTransaction(): boolean;
  nowMs(): number;
}

/** How long the rest of a package may take to arrive. */
const patienceMs = 5 * 60_000;
const restMs = 2_000;

/** When the package came into the folder. Whatever brings it keeps the time at which it was written. */
function arrivalOf(projectRoot: string): number {
  return statSync(resolveProjectPath(projectRoot, projectManifestRelativePath)).ctimeMs;
}

/**
 * Lets several machines use the folder of one project: what somebody else has written there is taken over or kept, before
 * anybody here writes over it.
 */
export class SharedFolderService {
  readonly #deps: SharedFolderDependencies;
  /** Until when nobody who only wants to write looks again at a package that is not there as a whole, by its project. */
  readonly #leftAloneUntil = new Map<string, number>();
  readonly #parts = new PackageParts();
  /** Since when each file is missing, by the folder of its project. An empty name stands for a package that cannot be read. */
  readonly #missing = new Map<string, ReadonlyMap<string, number>>();

  constructor(deps: SharedFolderDependencies) {
    this.#deps = deps;
  }

  /** Names this workspace in what it writes. */
  workspaceId(): string {
    return this.#deps.knownPackages.workspaceId();
  }

  hasWorkOfOthers(projectId: string): boolean {
    return this.#deps.knownPackages.hasWorkOfOthers(projectId);
  }

  /** Called before each writing. False while the folder is to be left alone; then ask again later. */
  mayWrite(projectId: string): boolean {
    if (this.#deps.nowMs() < (this.#leftAloneUntil.get(projectId) ?? 0)) return false;
    return this.takeOverNewer(projectId);
  }

  /**
   * Where the folder has a newer package than the workspace knows, the project becomes what that says. False while that
   * cannot be done.
   */
  takeOverNewer(projectId: string): boolean {
    const { catalog, knownPackages, requestPackage } = this.#deps;
    const projectRoot = catalog.getProjectRoot(projectId);
    const found = projectRoot === undefined ? undefined : findProjectPackage({ projectId, projectRoot });
    if (projectRoot === undefined || !found) return true;
    if (!knownPackages.isUnknown(projectId, found)) return this.#mayFollow(projectId, projectRoot, found);
    if (this.#deps.isInTransaction()) return false;
    const standing = knownPackages.compare(projectId, found);
    if (standing === 'same' || standing === 'older') {
      // Written anew, one that says the same would never end going to and fro between two machines.
      knownPackages.adopt(projectId, found, { isComplete: standing === 'same' });
      if (standing === 'older') requestPackage(projectId);
      return this.#mayFollow(projectId, projectRoot, found);
    }
    const read = this.#read(projectId, projectRoot, found);
    if (!read) return false;
    const { project, manifest } = read;
    try {
      if (standing === 'newer' && this.#deps.replace(project, manifest)) this.#deps.onTakenOver(projectId);
      else this.#setAside(project, manifest);
      return true;
    } catch (error) {
      return this.#leaveUnread(projectId, projectRoot, found, error);
    }
  }

  /** Whether a package of ours may follow the one that is there. Somebody else's next one may be on its way. */
  #mayFollow(projectId: string, projectRoot: string, found: ProjectPackageDescriptor): boolean {
    const isNextComing = this.#isNextComing(projectId, projectRoot, found);
    if (isNextComing) this.#leftAloneUntil.set(projectId, this.#deps.nowMs() + restMs);
    else this.#leftAloneUntil.delete(projectId);
    return !isNextComing;
  }

  /** Whether parts of somebody else's package have come before its manifest. */
  #isNextComing(projectId: string, projectRoot: string, { updatedAt }: ProjectPackageDescriptor): boolean {
    const known = new Set([...this.#deps.knownPackages.listKnownTimes(projectId), updatedAt]);
    const now = this.#deps.nowMs();
    return this.#parts
      .list(projectRoot)
      .some((part) => !known.has(part.updatedAt) && now - part.arrivedMs < patienceMs);
  }

  /** Nothing while files are on their way, and when the package cannot be read. */
  #read(projectId: string, projectRoot: string, found: ProjectPackageDescriptor) {
    this.#leftAloneUntil.set(projectId, this.#deps.nowMs() + restMs);
    try {
      const manifest = readPortableProjectManifest(projectRoot) as ProjectManifestWithPackage;
      const { project, missing } = readProjectOfPackage(projectRoot, manifest);
      const coming = missing.length === 0 ? [] : filesOnTheirWay(project, missing, this.#deps.listCardPaths(projectId));
      if (this.#mayCome(projectRoot, coming, arrivalOf(projectRoot))) return undefined;
      this.#leftAloneUntil.delete(projectId);
      return { project, manifest };
    } catch (error) {
      const known = this.#missing.get(projectRoot)?.keys() ?? [];
      if (!this.#mayCome(projectRoot, [...known, ''])) this.#leaveUnread(projectId, projectRoot, found, error);
      return undefined;
    }
  }

  /** A failure is no change on both sides: here and in the folder all stays as it is, and the next opening tries again. */
  #leaveUnread(projectId: string, projectRoot: string, found: ProjectPackageDescriptor, error: unknown): false {
    this.#leftAloneUntil.set(projectId, this.#deps.nowMs() + patienceMs);
    console.warn(`What was done elsewhere in project ${projectId} cannot be taken over`, error);
    this.#deps.onUnreadable(projectId, projectRoot, found);
    return false;
  }

  /**
   * Whether one of these files may still be on its way. What does not come for long may never do, as where somebody
   * synchronises no films.
   */
  #mayCome(projectRoot: string, missing: readonly string[], expectedSince = this.#deps.nowMs()): boolean {
    const now = this.#deps.nowMs();
    const before = this.#missing.get(projectRoot);
    const since = new Map(missing.map((path) => [path, before?.get(path) ?? Math.min(now, expectedSince)]));
    this.#missing.set(projectRoot, since);
    return [...since.values()].some((time) => now - time < patienceMs);
  }

  #setAside(project: PortableProject, manifest: ProjectManifestWithPackage): void {
    const { knownPackages, onSetAside } = this.#deps;
    const { id: projectId } = project;
    const path = keepProjectCopy(project, manifest);
    if (knownPackages.noteSetAside(projectId, manifest.package)) onSetAside(projectId, path, manifest.package);
  }
}
