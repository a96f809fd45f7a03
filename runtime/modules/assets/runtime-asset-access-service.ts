/*
 * Turns an item or version id into a descriptor of the local file that holds its bytes. Requests
 * for canvas items go through the card or the recorded snapshot first, and the caller's reference
 * must match it before a replica is looked up and measured. Requests for images start from the
 * version instead and insist on a stored digest. Lists of questions take the same path as single
 * ones, but share one bulk read of replicas per session. Tools get a looser grant that is built
 * from recorded data without touching the file.
 */
import { isAbsolute } from 'node:path';
import type { ArtifactItem, AssetAccessDescriptor, AssetRef } from '../../../shared/contracts/assets.js';
import type { MediaKind } from '../../../shared/contracts/foundation.js';
import type { ArtifactAccessQuestion } from '../../../shared/contracts/runtime-queries.js';
import { isSupportedLocalAssetSize } from '../../../shared/files/asset-size-policy.js';
import { isSha256 } from '../../../shared/values/is-sha256.js';
import {
  type AssetLabel,
  inspectRuntimeAssetFile,
  parseArtifactItemSnapshot,
} from '../../project-folder/asset-file-guards.js';
import type { JustSeenFiles } from '../../project-folder/just-seen-files.js';
import type { AssetFabricGateway, RuntimeReplica } from '../asset-fabric/asset-fabric.js';
import { type FoundReplica, findReadableReplica, type ReplicaReads } from './find-readable-replica.js';
import type { RuntimeAssetAccessRepository } from './library-repositories.js';
import { regularFileSize } from './regular-file-size.js';

/** The file of an item and what was known of it when it was recorded; the tool finds out whether that still holds. */
export interface LocalAssetToolGrant {
  itemId: string;
  sessionId: string;
  familyId: string;
  version: number;
  provider: string;
  name: string;
  kind: MediaKind;
  localPath: string;
  /**
   * The optional fields are absent when nothing was recorded, so a tool must not read absence as
   * zero.
   */
  indexedSize?: number;
  indexedContentHash?: string;
  width?: number;
  height?: number;
}

interface AccessDeps {
  repository: RuntimeAssetAccessRepository;
  assetFabric: ReplicaReads & Pick<AssetFabricGateway, 'getVersion' | 'resolveReplicasForRuntime'>;
  resolveVevaviId(sessionOrVevaviId: string): string;
  safeAssetLabel: AssetLabel;
  justSeenFiles: Pick<JustSeenFiles, 'sizeOf'>;
}

/**
 * Says which file holds a version, with the size and digest that its bytes must have. A digest that is stored is not
 * computed again here: whoever reads the file checks it on the way.
 */
export class RuntimeAssetAccessService {
  readonly #deps: AccessDeps;

  constructor(deps: AccessDeps) {
    this.#deps = deps;
  }

  /** Finds the file of an item on the canvas, or of one that was recorded there. */
  resolveArtifactAccess(
    sessionId: string,
    itemId: string,
    assetRef: AssetRef,
    replicas: ReplicaReads = this.#deps.assetFabric,
  ): AssetAccessDescriptor {
    // The reference may be missing at run time despite its type; that ends here with the same
    // error as a wrong shape.
    if (assetRef?.shape !== 'file') {
      throw new Error('Asset preview and export support only an exact file AssetVersion');
    }
    const item = this.#findItem(sessionId, itemId);
    // The caller's reference is compared with the one the item has now, so an outdated reference
    // is refused even if its version still has a file.
    if (!item?.assetRef || !isSameRef(item.assetRef, assetRef)) {
      throw new Error('AssetRef does not match the current Session ArtifactVersion');
    }
    const replica = findReadableReplica(replicas, sessionId, assetRef.versionId, this.#deps.justSeenFiles);
    if (replica.state !== 'available' || !isSameRef(replica.assetRef, assetRef)) {
      throw new Error('Asset replica is offline or does not match the ArtifactVersion');
    }
    // Without a stored digest this reads the file itself, so it comes after the cheaper checks.
    const { size, contentHash } = observeFile(replica);
    // A recorded total of 0 and a missing item size both mean unknown and pass. Otherwise each
    // must equal the size found: a version recorded with 3 bytes whose file now has 6 is refused.
    const isIndexedSize = (replica.totalBytes === 0 || replica.totalBytes === size) && (item.size ?? size) === size;
    if (!isIndexedSize) throw new Error('Asset file size does not match the indexed version');
    return {
      sessionId,
      itemId,
      ...replicaFields(replica),
      name: item.name,
      kind: item.kind,
      totalBytes: size,
      contentHash,
    };
  }

  /** Finds the files of all cards of a canvas, and nothing where one cannot be had. */
  findArtifactAccesses(questions: readonly ArtifactAccessQuestion[]): (AssetAccessDescriptor | undefined)[] {
    // Shared by all questions below, and dropped with this call, so a later call sees replicas
    // that have changed since.
    const replicas = this.#readReplicas(questions);
    // Catches every failure per question, so one bad card neither loses the other answers nor
    // breaks off the common read. The answers stay in the order of the questions.
    const find = ({ sessionId, itemId, assetRef }: ArtifactAccessQuestion) => {
      try {
        return this.resolveArtifactAccess(sessionId, itemId, assetRef, replicas);
      } catch {
        return undefined;
      }
    };
    // The first one brings the items of the canvas up to date. Read in a transaction, they would not be kept.
    const [first, ...others] = questions;
    return first ? [find(first), ...this.#deps.repository.readTogether(() => others.map(find))] : [];
  }

  /** Nobody needs to have verified an image before it is embedded or transformed: whoever reads it checks its digest. */
  resolveHtmlEmbedSource(sessionId: string, versionId: string): AssetAccessDescriptor {
    return this.#exactReplicaDescriptor(
      sessionId,
      versionId,
      'HTML embed source lacks an exact immutable image replica',
    );
  }

  resolveImageTransformSource(sessionId: string, versionId: string): AssetAccessDescriptor {
    return this.#exactReplicaDescriptor(
      sessionId,
      versionId,
      'image.transform source lacks an exact immutable Runtime replica',
    );
  }

  /**
   * Grants a recorded item by its path alone. Neither the existence of the file nor its size is
   * checked, only that the snapshot belongs to this id and names an absolute path.
   */
  resolveLocalAssetForTool(sessionId: string, itemId: string): LocalAssetToolGrant {
    const version = this.#deps.repository.findLocalAssetVersion(sessionId, itemId);
    const item = parseArtifactItemSnapshot(version?.itemJson);
    if (!version || item?.id !== itemId || !item.localPath || !isAbsolute(item.localPath)) {
      throw new Error('Asset does not exist or is unreadable');
    }
    // The digest in the version row wins over the one inside the item snapshot.
    const indexedContentHash = version.contentHash ?? item.contentHash;
    // Spreading false adds no key, so unknown values are left out, while a recorded 0 is kept.
    return {
      itemId,
      sessionId,
      familyId: version.familyId,
      version: version.version,
      provider: version.provider,
      name: item.name,
      kind: item.kind,
      localPath: item.localPath,
      ...(typeof item.size === 'number' && { indexedSize: item.size }),
      ...(typeof indexedContentHash === 'string' && { indexedContentHash }),
      ...(typeof item.width === 'number' && { width: item.width }),
      ...(typeof item.height === 'number' && { height: item.height }),
    };
  }

  /** Finds the best replicas of all questions together, once the first is needed. */
  #readReplicas(questions: readonly ArtifactAccessQuestion[]): ReplicaReads {
    const { assetFabric } = this.#deps;
    // Replicas by session id, then by version id.
    const found = new Map<string, ReadonlyMap<string, RuntimeReplica>>();
    const findAll = (sessionId: string) => {
      const asked = questions.filter((question) => question.sessionId === sessionId);
      // Questions without a reference add no id here; they are refused before a replica is asked
      // for.
      const versionIds = asked.flatMap(({ assetRef }) => assetRef?.versionId ?? []);
      return assetFabric.resolveReplicasForRuntime(sessionId, versionIds);
    };
    return {
      resolveReplicaForRuntime(sessionId, versionId) {
        // The first lookup for a session reads the versions of all its questions, and later ones
        // use the map. If that read throws, nothing is stored and the next question of the session
        // tries again.
        const replicas = found.get(sessionId) ?? findAll(sessionId);
        found.set(sessionId, replicas);
        // Alone, it fails with the reason.
        return replicas.get(versionId) ?? assetFabric.resolveReplicaForRuntime(sessionId, versionId);
      },
      listAvailableReplicas: (sessionId, versionId) => assetFabric.listAvailableReplicas(sessionId, versionId),
    };
  }

  /**
   * The card comes before the recorded snapshot, so a renamed card gives its new name. The
   * snapshot serves items that the canvas does not have.
   */
  #findItem(sessionId: string, itemId: string): ArtifactItem | undefined {
    const { repository, resolveVevaviId } = this.#deps;
    return (
      repository.findVevaviItem(resolveVevaviId(sessionId), itemId) ??
      parseArtifactItemSnapshot(repository.findLocalAssetVersion(sessionId, itemId)?.itemJson)
    );
  }

  /**
   * Both image sources share this path and differ only in the refusal text. The version id stands
   * in as item id, since no card is involved.
   */
  #exactReplicaDescriptor(sessionId: string, versionId: string, refusal: string): AssetAccessDescriptor {
    const detail = this.#deps.assetFabric.getVersion(sessionId, versionId);
    // Refuses by recorded data alone, before any replica is searched for.
    if (detail.mediaKind !== 'image' || detail.integrityStatus === 'offline') throw new Error(refusal);
    const replica = findReadableReplica(this.#deps.assetFabric, sessionId, versionId);
    // The digest is never computed here: a version without a valid SHA-256 is refused, unlike a
    // canvas item, whose file is then hashed.
    if (detail.shape !== 'file' || replica.state !== 'available' || !isSha256(detail.contentDigest)) {
      throw new Error(refusal);
    }
    return {
      sessionId,
      itemId: versionId,
      ...replicaFields(replica),
      name: this.#deps.safeAssetLabel(detail.name),
      kind: detail.mediaKind,
      // 0 stands for a size that nobody recorded.
      totalBytes: detail.totalBytes || regularFileSize(replica.runtimeLocator),
      contentHash: detail.contentDigest,
    };
  }
}

/**
 * Compares these three fields only, so other differences between two references do not count.
 */
function isSameRef(left: AssetRef, right: AssetRef): boolean {
  return left.assetId === right.assetId && left.versionId === right.versionId && left.shape === right.shape;
}

/**
 * Picks the fields by name, so that sizes, digests and states of the replica do not slip into the
 * descriptor.
 */
function replicaFields({ assetRef: { assetId, versionId, shape }, ...replica }: RuntimeReplica) {
  const { replicaId, connectorId, runtimeLocator } = replica;
  return { assetRef: { assetId, versionId, shape }, replicaId, connectorId, runtimeLocator };
}

/**
 * With a stored digest only the size is needed, which avoids reading the content.
 */
function observeFile({ runtimeLocator, contentDigest, fileSize }: FoundReplica): { size: number; contentHash: string } {
  if (!isSha256(contentDigest)) return inspectRuntimeAssetFile(runtimeLocator);
  // A size that came with the replica saves another look at the disk. If it is absent or
  // unsupported, the file is measured, which throws if it is missing or unfit.
  const isUsable = fileSize !== undefined && isSupportedLocalAssetSize(fileSize);
  return { size: isUsable ? fileSize : regularFileSize(runtimeLocator), contentHash: contentDigest };
}
