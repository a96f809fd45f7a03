import { randomUUID } from 'node:crypto';
import { existsSync, realpathSync } from 'node:fs';
import { posix } from 'node:path';
import { forEachAtOnce } from '../../../platform/for-each-at-once.js';
import { stateOfPicture } from '../../../platform/picture-state.js';
import { readMediaSize } from '../../../platform/read-media-size.js';
import { vevaviFileKind } from '../../../platform/vevavi-file-kind.js';
import type { ArtifactItem, ProjectFileLocation } from '../../../shared/contracts/assets.js';
import type { ConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import { messageOf } from '../../../shared/values/message-of.js';
import { DomainError } from '../../kernel/domain-error.js';
import { normalizeAgentToolBatchError } from '../../kernel/normalize-agent-tool-batch-error.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import { type AssetLabel, inspectRuntimeAssetFile } from '../../project-folder/asset-file-guards.js';
import { readFileIdentity } from '../../project-folder/identify-file.js';
import { deliverArtifactToProject } from '../../project-folder/project-artifact-delivery.js';
import { canonicalProjectRoot, projectRelativePath } from '../../project-folder/project-paths.js';
import { requireProjectFolder } from '../../project-folder/require-project-folder.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import type { ProjectFileCandidateInput } from '../assets/artifact-version.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import type { ProjectWorkspace } from '../workspace/project-workspace.js';
import type {
  DeliveredProjectFile,
  ProjectArtifactDeliveryRepository,
  ProjectDeliveryKey,
  UndeliveredMaterial,
} from './project-artifact-delivery-repository.js';
import { findProjectFile, normalizeProjectFilePath } from './project-file.js';
import {
  type CompletedProjectDelivery,
  completeDelivery,
  type ImmutableFileItem,
  isImmutableFileItem,
  type ProjectDeliveryRole,
} from './project-file-delivery.js';
import { resolveInspectableReplica } from './resolve-inspectable-replica.js';

export interface ProjectArtifactDeliveryDependencies {
  repository: ProjectArtifactDeliveryRepository;
  projectWorkspaces: { get(sessionId: string): ProjectWorkspace };
  assetFabric: Pick<
    AssetFabricGateway,
    'getVersion' | 'listAvailableReplicas' | 'markReplicaOffline' | 'recordAvailableFileReplica'
  >;
  unitOfWork: Pick<UnitOfWork, 'run'>;
  safeAssetLabel: AssetLabel;
  conversationCopy: ConversationCopy;
  host: Pick<VevaviHost, 'addSystemEvent'>;
}

export interface ProjectDeliveryOptions {
  /** `output` unless given. */
  role?: ProjectDeliveryRole;
  /** Unless it is false, a file that could not be copied fails the call, after all others have been tried. */
  strict?: boolean;
}

/**
 * Keeps files of the project folder and versions of artifacts together. A delivery is noted before its file is copied, so
 * that the next start makes up for what a crash, a full disk or a missing drive has kept back.
 */
export class ProjectArtifactDeliveryService {
  readonly #deps: ProjectArtifactDeliveryDependencies;

  constructor(deps: ProjectArtifactDeliveryDependencies) {
    this.#deps = deps;
  }

  /** A file of the project folder as an item that can be recorded as a version. Records nothing itself. */
  createProjectFileArtifactCandidate(sessionId: string, file: ProjectFileCandidateInput): ArtifactItem {
    const { projectRelativePath: path, name, kind } = file;
    const localPath = this.#findFile(sessionId, file);
    const mediaKind = kind ?? vevaviFileKind(localPath);
    return {
      id: randomUUID(),
      name: this.#deps.safeAssetLabel(name?.trim() || posix.basename(normalizeProjectFilePath(path))),
      kind: mediaKind,
      localPath,
      ...readMediaSize(mediaKind, localPath),
      ...stateOfPicture(mediaKind, localPath),
      ...inspectRuntimeAssetFile(localPath),
    };
  }

  /**
   * Does what `createProjectFileArtifactCandidate` does for a file that may be large: others get their turn while it is
   * read.
   */
  async readProjectFileArtifactCandidate(sessionId: string, file: ProjectFileCandidateInput): Promise<ArtifactItem> {
    await readFileIdentity(this.#findFile(sessionId, file), projectFileMessages);
    return this.createProjectFileArtifactCandidate(sessionId, file);
  }

  #findFile(sessionId: string, { cwdId, projectRelativePath }: ProjectFileCandidateInput): string {
    const { folder } = this.#deps.projectWorkspaces.get(sessionId);
    if (folder?.id !== cwdId) throw new Error('Project file cwdId does not belong to the current Project');
    return findProjectFile(canonicalProjectRoot(folder.path), normalizeProjectFilePath(projectRelativePath))
      .canonicalPath;
  }

  /**
   * Where the versions lie in the folder of the session's project: as the file of a card, or where they were delivered.
   * Those that do not are left out. For whoever has just read the canvas: the files of its cards are not looked at again.
   */
  projectFilesForVersions(sessionId: string, versionIds: readonly string[]): Map<string, ProjectFileLocation> {
    const { repository } = this.#deps;
    const ofCards = repository.listCardFiles(sessionId, versionIds).map(locationOf);
    return new Map([...locateAll(repository.listCompletedProjectFiles(sessionId, versionIds)), ...ofCards]);
  }

  projectFileForVersion(sessionId: string, versionId: string): ProjectFileLocation | undefined {
    return this.#locate(sessionId, [versionId])[0]?.[1];
  }

  /** Every place at which a version is now, the files of cards first. */
  #locate(sessionId: string, versionIds: readonly string[]): LocatedVersion[] {
    const { repository } = this.#deps;
    return [
      ...locateAll(repository.listCardFiles(sessionId, versionIds)),
      ...locateAll(repository.listCompletedProjectFiles(sessionId, versionIds)),
    ];
  }

  /** Copies the version into the project folder unless it is there. Nothing for a project without a folder. */
  async ensureProjectFileForVersion(
    sessionId: string,
    versionId: string,
    role: ProjectDeliveryRole = 'source',
  ): Promise<ProjectFileLocation | undefined> {
    const present = this.projectFileForVersion(sessionId, versionId);
    if (present) return present;
    await this.deliverVersion(sessionId, versionId, role);
    return this.projectFileForVersion(sessionId, versionId);
  }

  /**
   * Copies new materials into the folder of their project, which is all that another installation gets. They stay in the
   * library when that fails, and the next start makes up for it.
   */
  async deliverMaterials(sessionId: string, versionIds: readonly string[]): Promise<void> {
    let isBehind = false;
    // Asked for all of them together, because the answer takes a search through the cards of the project.
    const present = new Set(this.#locate(sessionId, versionIds).map(([versionId]) => versionId));
    const missing = new Set(versionIds.filter((versionId) => !present.has(versionId)));
    const deliver = async (versionId: string) => {
      try {
        await this.deliverVersion(sessionId, versionId);
      } catch (error) {
        isBehind = true;
        console.warn('[Project Artifact] a material was not copied into its project folder', failureText(error));
      }
    };
    // Each waits for the disk, so several take hardly longer than one.
    await forEachAtOnce([...missing], deliver, deliveriesAtOnce);
    if (isBehind) this.#deps.host.addSystemEvent(sessionId, this.#deps.conversationCopy('artifact.projectSyncRetry'));
  }

  /** Delivers the version although it lies in the project as the file of a card. */
  async deliverVersion(sessionId: string, versionId: string, role: ProjectDeliveryRole = 'source'): Promise<void> {
    const { repository, projectWorkspaces, assetFabric } = this.#deps;
    const detail = assetFabric.getVersion(sessionId, versionId);
    if (detail.shape !== 'file') return;
    const replica = await resolveInspectableReplica(assetFabric, sessionId, detail);
    const { id: projectId, folder } = projectWorkspaces.get(sessionId);
    if (!folder) return;
    const { assetId, name, mediaKind: kind } = detail;
    const item = { id: versionId, name, kind, assetRef: { assetId, versionId, shape: 'file' as const }, ...replica };
    // An empty file has its place on the canvas alone.
    if (!isImmutableFileItem(item)) return;
    const key = { versionId, projectId, folderId: folder.id };
    // What was once delivered as a result is no source, whoever asks for it later.
    const knownRole = repository.getDeliveryIdentity(key)?.role ?? role;
    this.#prepare(key, item, knownRole);
    const ownPath = visiblePath(folder.path, replica.localPath);
    const isOfCard = () =>
      repository.listCardFiles(sessionId, [versionId]).some(({ relativePath }) => relativePath === ownPath);
    if (ownPath === undefined || isOfCard()) await this.#deliver(sessionId, item, knownRole);
    else this.#complete(sessionId, key, { absolutePath: replica.localPath, relativePath: ownPath });
  }

  /**
   * Counts the version as delivered that a new card has brought into the project: the copy that the card keeps of it goes
   * with the folder. Joins the transaction of the caller.
   */
  countAsDelivered(sessionId: string, versionId: string): void {
    const { projectWorkspaces, assetFabric } = this.#deps;
    const { id: projectId, folder } = projectWorkspaces.get(sessionId);
    if (!folder) return;
    const { contentDigest, totalBytes } = assetFabric.getVersion(sessionId, versionId);
    const places = assetFabric.listAvailableReplicas(sessionId, versionId).map(({ runtimeLocator }) => runtimeLocator);
    this.countKeptMaterial({
      versionId,
      projectId,
      folderId: folder.id,
      projectRoot: folder.path,
      contentHash: contentDigest,
      totalBytes,
      places,
    });
  }

  /**
   * Counts the materials of the project as delivered whose canvas or card is gone: the copies that these have kept go with
   * the folder. Nobody wants to see them there again, but whoever opens it finds them in the library.
   */
  countKeptMaterials(projectId: string): void {
    for (const material of this.#deps.repository.listUndeliveredMaterials(projectId)) this.countKeptMaterial(material);
  }

  /** Whether there is such a copy. */
  countKeptMaterial({ projectRoot, places, contentHash, totalBytes, ...material }: UndeliveredMaterial): boolean {
    const copy = places
      .filter((path) => existsSync(path))
      .flatMap((path) => pathInProject(projectRoot, path) ?? [])
      .find(isHidden);
    if (copy === undefined || !contentHash || !totalBytes) return false;
    this.#deps.repository.upsertPendingDelivery(material, { role: 'source', contentHash, totalBytes });
    this.#deps.repository.markDeliveryCompleted(material, copy);
    return true;
  }

  /**
   * Copies the items into the project folder, where the user finds them under their names. Call it after the commit of
   * the change that they belong to, with `prepareProjectArtifactDeliveries` in that change: then they come for certain.
   */
  async syncGeneratedArtifactsToProject(
    sessionId: string,
    items: readonly ArtifactItem[],
    { role = 'output', strict = true }: ProjectDeliveryOptions = {},
  ): Promise<CompletedProjectDelivery[]> {
    const { projectWorkspaces, conversationCopy, host } = this.#deps;
    if (!projectWorkspaces.get(sessionId).folder) return [];
    this.prepareProjectArtifactDeliveries(sessionId, items, role);
    const completed: CompletedProjectDelivery[] = [];
    const failures: string[] = [];
    for (const item of items) {
      const label = this.#deps.safeAssetLabel(item.name);
      if (!isImmutableFileItem(item)) {
        failures.push(`${label}: missing immutable file replica`);
        continue;
      }
      try {
        completed.push(await this.#deliver(sessionId, item, role));
      } catch (error) {
        failures.push(`${label}：${failureText(error)}`);
      }
    }
    if (failures.length === 0) return completed;
    // Fails when the conversation was deleted meanwhile, and then there is nobody to tell.
    projectWorkspaces.get(sessionId);
    host.addSystemEvent(sessionId, conversationCopy('artifact.projectSyncRetry'));
    if (!strict) return completed;
    throw new Error(`Project working-directory delivery did not complete: ${failures.join('; ')}`);
  }

  /** Notes what is to be delivered. Joins the transaction of the caller. */
  prepareProjectArtifactDeliveries(
    sessionId: string,
    items: readonly ArtifactItem[],
    role: ProjectDeliveryRole = 'output',
  ): void {
    const { id: projectId, folder } = this.#deps.projectWorkspaces.get(sessionId);
    if (!folder) return;
    for (const item of items.filter(isImmutableFileItem)) {
      this.#prepare({ versionId: item.assetRef.versionId, projectId, folderId: folder.id }, item, role);
    }
  }

  /** Carries out one delivery that was prepared. What goes wrong is noted with it. */
  async #deliver(
    sessionId: string,
    item: ImmutableFileItem,
    role: ProjectDeliveryRole,
  ): Promise<CompletedProjectDelivery> {
    const { id: projectId, folder } = this.#deps.projectWorkspaces.get(sessionId);
    if (!folder) throw new DomainError('project_folder_unavailable', 'Project working directory is unavailable');
    const { name, kind, contentHash, size, localPath, assetRef } = item;
    const key = { versionId: assetRef.versionId, projectId, folderId: folder.id };
    try {
      requireProjectFolder({ projectId, projectRoot: folder.path });
      const file = await deliverArtifactToProject({
        projectRoot: folder.path,
        sourcePath: localPath,
        name,
        kind,
        contentHash,
        size,
        role,
      });
      this.#complete(sessionId, key, file);
      return { ...key, ...file, role };
    } catch (error) {
      this.#deps.repository.markDeliveryFailed(key, failureText(error));
      throw error;
    }
  }

  #prepare(
    key: ProjectDeliveryKey,
    { name, contentHash, size: totalBytes }: ImmutableFileItem,
    role: ProjectDeliveryRole,
  ): void {
    const { repository, safeAssetLabel } = this.#deps;
    const known = repository.getDeliveryIdentity(key);
    const isSame =
      !known || (known.role === role && known.contentHash === contentHash && known.totalBytes === totalBytes);
    if (!isSame) throw new Error(`Project Artifact delivery identity conflicts: ${safeAssetLabel(name)}`);
    repository.upsertPendingDelivery(key, { role, contentHash, totalBytes });
  }

  #complete(
    sessionId: string,
    key: ProjectDeliveryKey,
    file: Pick<CompletedProjectDelivery, 'absolutePath' | 'relativePath'>,
  ): void {
    this.#deps.unitOfWork.run(() => completeDelivery(this.#deps, sessionId, key, file));
  }
}

const deliveriesAtOnce = 4;

const projectFileMessages = {
  notRegular: 'Project file is not a regular file',
  cutShort: 'Project file changed while it was read',
};

function failureText(error: unknown): string {
  return normalizeAgentToolBatchError(messageOf(error));
}

type LocatedVersion = readonly [versionId: string, location: ProjectFileLocation];

/** Goes by the size alone: hashing every file whenever a canvas is read would take too long. */
function locateAll(files: readonly DeliveredProjectFile[]): LocatedVersion[] {
  // A project has one folder.
  const root = files[0] && availableRoot(files[0].projectRoot);
  if (root === undefined) return [];
  return files.filter((file) => !isHidden(file.relativePath) && isInPlace(root, file)).map(locationOf);
}

/** Nothing while the drive is not connected. */
function availableRoot(projectRoot: string): string | undefined {
  try {
    return canonicalProjectRoot(projectRoot);
  } catch {
    return undefined;
  }
}

function isInPlace(canonicalRoot: string, { relativePath, totalBytes }: DeliveredProjectFile): boolean {
  try {
    return findProjectFile(canonicalRoot, normalizeProjectFilePath(relativePath)).size === totalBytes;
  } catch {
    // The folder belongs to the user, who may have moved, replaced or deleted the file.
    return false;
  }
}

function locationOf({ versionId, folderId, relativePath }: DeliveredProjectFile): LocatedVersion {
  return [versionId, { cwdId: folderId, projectRelativePath: normalizeProjectFilePath(relativePath) }];
}

/** Where the user sees the file in the project, if it lies there. */
function visiblePath(projectRoot: string, localPath: string): string | undefined {
  const path = pathInProject(projectRoot, localPath);
  return path === undefined || isHidden(path) ? undefined : path;
}

/** What we keep there is not for the user. */
const isHidden = (relativePath: string) => relativePath.startsWith('.ambrel/');

function pathInProject(projectRoot: string, localPath: string): string | undefined {
  try {
    return projectRelativePath(realpathSync.native(projectRoot), localPath);
  } catch {
    return undefined;
  }
}
