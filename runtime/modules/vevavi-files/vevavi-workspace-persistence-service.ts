import { existsSync, mkdirSync, statSync } from 'node:fs';
import { renameSync } from '../../../platform/rename.js';
import { PostponedWork } from '../../kernel/postponed-work.js';
import { writeJsonAtomic } from '../../project-folder/atomic-files.js';
import type { JustSeenFiles } from '../../project-folder/just-seen-files.js';
import {
  discoverPortableVevaviManifests,
  MAX_MANIFEST_BYTES,
  vevaviManifestFileName,
} from '../../project-folder/portable-manifests.js';
import { ensureProjectWorkspace, stableVevaviDirectory } from '../../project-folder/project-folders.js';
import { resolveProjectPath } from '../../project-folder/project-paths.js';
import { clearCopies } from '../../project-folder/ready-copies.js';
import { isClosedFolder, requireProjectFolder } from '../../project-folder/require-project-folder.js';
import type { NodeRevisionRepository } from '../vevavi/ports/node-revision-repository.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';
import { ForeignManifests } from './foreign-manifests.js';
import type { InterruptedFileMoves } from './interrupted-file-moves.js';
import { portableVevaviManifest } from './portable-vevavi-manifest.js';
import { type KeptFile, recoverVevaviFileBackups } from './recover-vevavi-file-backups.js';
import type {
  ProjectPackageRequests,
  StoredVevaviFolder,
  VevaviWorkspacePersistenceRepository,
} from './vevavi-file-hosts.js';

export interface VevaviWorkspacePersistenceDependencies {
  repository: VevaviWorkspacePersistenceRepository;
  documents: Pick<VevaviDocumentRepository, 'listNodeRevisions' | 'readView' | 'findDocumentNode'>;
  nodeRevisions: Pick<NodeRevisionRepository, 'find'>;
  projectPackages: ProjectPackageRequests;
  interruptedFileMoves: Pick<InterruptedFileMoves, 'settleReturned'>;
  justSeenFiles: Pick<JustSeenFiles, 'forget'>;
  sharedFolders: {
    /** Names this workspace in manifests. */
    workspaceId(): string;
    /** Takes over what somebody else has written into the folder. False while that is to be left alone. */
    mayWrite(projectId: string): boolean;
  };
  /** Hears of manifests that could not be written, where nobody waits for them. */
  onFailure: (vevaviId: string, error: unknown) => void;
  /** Hears of files that have given way when a change was cleared up that a crash had interrupted. */
  onKept: (projectId: string, files: readonly KeptFile[]) => void;
}

/** Looks after the folder that a canvas has in the folder of its project. */
export class VevaviWorkspacePersistenceService {
  readonly #deps: VevaviWorkspacePersistenceDependencies;
  /** Canvases whose folder this process has opened. */
  readonly #opened = new Set<string>();
  readonly #tooLarge = new Set<string>();
  /** Canvases that have changed since their manifest was written. */
  readonly #behind = new Set<string>();
  /** The time that each manifest has since this process wrote it. */
  readonly #written = new Map<string, number>();
  readonly #foreignManifests: ForeignManifests;
  readonly #postponed = new PostponedWork((vevaviId) => this.tryToPersist(vevaviId), { idleMs: 100, maximumMs: 1_000 });

  constructor(deps: VevaviWorkspacePersistenceDependencies) {
    this.#deps = deps;
    this.#foreignManifests = new ForeignManifests(() => deps.sharedFolders.workspaceId());
  }

  /**
   * Makes what is missing of the folder. Nothing when the project has none. Fails while the folder of the project is away:
   * made anew, it would look as if the user had deleted every file.
   */
  get(vevaviId: string): VevaviWorkspace | undefined {
    const stored = this.#deps.repository.getWorkspace(vevaviId);
    return stored && this.#open(stored);
  }

  /**
   * Says in the folder what is on the canvas, unless somebody else's changes are on their way there: then the next package
   * does it. Gives the id of the project, or nothing when there is no such folder now.
   */
  persistVevaviManifest(vevaviId: string): string | undefined {
    const { repository, documents, sharedFolders } = this.#deps;
    const before = repository.getWorkspace(vevaviId);
    this.#postponed.cancel(vevaviId);
    // Back on its drive, the folder gets its manifest with the next change, at the latest with the next start.
    if (!before || isClosedFolder(before)) return undefined;
    const mayWrite = sharedFolders.mayWrite(before.projectId);
    // What was taken over may lie elsewhere, or be gone.
    const stored = repository.getWorkspace(vevaviId);
    if (!stored) return undefined;
    const workspace = this.#open(stored);
    if (!mayWrite || this.#foreignManifests.isAhead(workspace, this.#written.get(vevaviId))) {
      this.#behind.add(vevaviId);
      return workspace.projectId;
    }
    const snapshot = repository.getSnapshot(vevaviId);
    const manifest = portableVevaviManifest({
      workspace,
      snapshot,
      revisions: documents.listNodeRevisions(snapshot.contentNodes.map(({ id }) => id)),
      view: documents.readView(vevaviId),
      writtenBy: sharedFolders.workspaceId(),
    });
    const path = manifestPath(workspace);
    writeJsonAtomic(path, manifest);
    this.#behind.delete(vevaviId);
    const { size, mtimeMs } = statSync(path);
    this.#written.set(vevaviId, mtimeMs);
    if (size > MAX_MANIFEST_BYTES) this.#reportSize(vevaviId);
    return workspace.projectId;
  }

  /** Writes the folder of the canvas, and the package of the project soon after. */
  persist(vevaviId: string): void {
    const projectId = this.persistVevaviManifest(vevaviId);
    if (projectId !== undefined) this.#deps.projectPackages.request(projectId);
  }

  /** Writes the folder after a change that is committed; no failure because it is behind for a while. */
  tryToPersist(vevaviId: string): void {
    this.#behind.add(vevaviId);
    try {
      this.persist(vevaviId);
    } catch (error) {
      this.#deps.onFailure(vevaviId, error);
    }
  }

  /** Writes both soon, and once for the many small changes of a user at work: a large canvas takes a while to write. */
  requestPersist(vevaviId: string): void {
    this.#deps.justSeenFiles.forget();
    this.#behind.add(vevaviId);
    this.#postponed.request(vevaviId);
  }

  /** Writes what still waits, as before the end of the process. */
  flush(): void {
    for (const vevaviId of [...this.#behind]) this.tryToPersist(vevaviId);
  }

  isManifestBehind(vevaviId: string): boolean {
    return this.#behind.has(vevaviId);
  }

  /** Whether the canvas has a manifest of its last change, and nobody else has written to it since that time. */
  hasManifestSince(vevaviId: string, time: string): boolean {
    const { projectRoot, directory, updatedAt = '' } = this.#deps.repository.getWorkspace(vevaviId) ?? {};
    if (projectRoot === undefined || directory === undefined) return false;
    const manifest = statSync(manifestPath({ projectRoot, directory }), { throwIfNoEntry: false });
    if (!manifest?.isFile() || manifest.mtimeMs < Date.parse(updatedAt)) return false;
    return Math.floor(manifest.mtimeMs) <= Date.parse(time) || manifest.mtimeMs === this.#written.get(vevaviId);
  }

  #open(stored: StoredVevaviFolder): VevaviWorkspace {
    const { vevaviId, projectRoot } = stored;
    requireProjectFolder(stored);
    this.#deps.interruptedFileMoves.settleReturned(stored);
    const directory = stored.directory ?? this.#allocate(stored);
    const vevaviRoot = resolveProjectPath(projectRoot, directory);
    if (!existsSync(vevaviRoot)) {
      ensureProjectWorkspace(projectRoot);
      const renamed = this.#findRenamedFolder(stored);
      if (renamed) renameSync(renamed, vevaviRoot);
      else mkdirSync(vevaviRoot, { recursive: true });
    }
    const workspace = { ...stored, directory, vevaviRoot };
    if (!this.#opened.has(vevaviId)) {
      this.#opened.add(vevaviId);
      this.#recover(workspace);
    }
    return workspace;
  }

  /**
   * Somebody has renamed the folder of the canvas, which has the name of its title. Made anew instead, it would count as
   * emptied. Of two folders that claim the canvas, nobody can tell which is the copy.
   */
  #findRenamedFolder({ vevaviId, projectId, projectRoot }: StoredVevaviFolder): string | undefined {
    const ownDirectories = this.#deps.repository.listDirectories(projectId);
    const claims = discoverPortableVevaviManifests(projectRoot, projectId, ownDirectories).filter(
      ({ manifest }) => manifest.id === vevaviId,
    );
    return claims.length === 1 ? resolveProjectPath(projectRoot, claims[0]!.directory) : undefined;
  }

  #allocate({ vevaviId, projectId, projectRoot, vevaviTitle: title }: StoredVevaviFolder): string {
    const { repository } = this.#deps;
    const reservedDirectories = repository.listDirectories(projectId);
    const directory = stableVevaviDirectory({ projectRoot, title, reservedDirectories });
    repository.setDirectory(vevaviId, directory);
    return directory;
  }

  /** Reports a canvas only once: the manifest is written after every change. */
  #reportSize(vevaviId: string): void {
    if (this.#tooLarge.has(vevaviId)) return;
    this.#tooLarge.add(vevaviId);
    console.warn(`The manifest of Vevavi ${vevaviId} has become too large for another machine to read it`);
  }

  #recover(workspace: VevaviWorkspace): void {
    try {
      clearCopies(workspace.projectRoot);
      const keptFiles = recoverVevaviFileBackups(this.#deps, workspace);
      if (keptFiles.length > 0) this.#deps.onKept(workspace.projectId, keptFiles);
    } catch (error) {
      // What is left stays in the folder, where nobody takes it for a file of the user.
      console.error(`Could not clear up the folder of Vevavi ${workspace.vevaviId}; the next start tries again`, error);
    }
  }
}

function manifestPath({ projectRoot, directory }: Pick<VevaviWorkspace, 'projectRoot' | 'directory'>): string {
  return resolveProjectPath(projectRoot, `${directory}/${vevaviManifestFileName}`);
}
