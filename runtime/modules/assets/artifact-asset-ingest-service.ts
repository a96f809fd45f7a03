import { existsSync } from 'node:fs';
import { isAbsolute, parse } from 'node:path';
import { cutText } from '../../../platform/file-names.js';
import type { ArtifactItem, AssetRef } from '../../../shared/contracts/assets.js';
import type { ConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import { isSupportedLocalAssetSize } from '../../../shared/files/asset-size-policy.js';
import { isTextFileName } from '../../../shared/files/node-text-files.js';
import { isSha256 } from '../../../shared/values/is-sha256.js';
import { artifactAssetId, artifactVersionId } from '../asset-fabric/artifact-identities.js';
import type { AssetFabricGateway, AssetIntegrity } from '../asset-fabric/asset-fabric.js';
import { publicProviderIdentifier } from '../asset-fabric/asset-metadata.js';
import { fittingTitle } from '../asset-fabric/asset-names.js';
import { isReadable } from './find-readable-replica.js';

export interface ArtifactIngest {
  sessionId: string;
  familyId: string;
  version: number;
  item: ArtifactItem;
  /** True when the caller has just seen the file of the item. */
  isFileSeen?: boolean;
  metadata: { provider: string; verificationId?: string; description?: string };
}

/** What the catalog is told of the file behind an item. */
interface ArtifactFile {
  contentDigest?: string;
  totalBytes: number;
  localPath?: string;
  isAvailable: boolean;
}

type IngestingFabric = Pick<
  AssetFabricGateway,
  | 'ensureSessionProject'
  | 'findOwnedFileVersionByDigest'
  | 'restoreCatalogEntry'
  | 'recordAvailableFileReplica'
  | 'mergeVersionMetadata'
  | 'addSearchedName'
  | 'recordIngestAlias'
  | 'ingestAsset'
  | 'getAsset'
  | 'listAvailableReplicas'
>;

/** Lists artifact versions in the catalog of assets, in the library of the project. Joins the caller's transaction. */
export class ArtifactAssetIngestService {
  readonly #assetFabric: IngestingFabric;
  readonly #conversationCopy: ConversationCopy;

  constructor(assetFabric: IngestingFabric, conversationCopy: ConversationCopy) {
    this.#assetFabric = assetFabric;
    this.#conversationCopy = conversationCopy;
  }

  ingestArtifactVersion(input: ArtifactIngest): AssetRef {
    const file = fileOf(input);
    const metadata = publicMetadata(input);
    return this.#reuse(input, file, metadata) ?? this.#ingest(input, file, metadata);
  }

  /**
   * Uses what the library has already: the same file imported twice is one asset with two places, and so is a picture on
   * copied cards. One that the user had removed comes back with its next import, as it was.
   */
  #reuse(
    { sessionId, item, metadata: { provider } }: ArtifactIngest,
    { contentDigest, totalBytes, localPath, isAvailable }: ArtifactFile,
    metadata: Record<string, unknown>,
  ): AssetRef | undefined {
    const isImport = provider === 'local.import';
    const isCopy = provider === 'local.vevavi.reference';
    if (!(isImport || isCopy) || !contentDigest || !localPath || !isAvailable) return undefined;
    const fabric = this.#assetFabric;
    const scopeId = fabric.ensureSessionProject(sessionId);
    const content = { sessionId, scopeId, contentDigest, kind: item.kind, totalBytes };
    const found = fabric.findOwnedFileVersionByDigest({ ...content, orRemoved: true });
    if (!found) return undefined;
    const { isRemoved, ...existing } = found;
    const { assetId, versionId } = existing;
    if (isImport) {
      const replica = { connectorId: 'local.import', runtimeLocator: localPath };
      fabric.recordAvailableFileReplica(sessionId, versionId, replica);
      if (isRemoved) fabric.restoreCatalogEntry(sessionId, scopeId, assetId);
      fabric.addSearchedName(scopeId, assetId, fittingTitle(item.name));
      fabric.mergeVersionMetadata(sessionId, versionId, metadata);
    }
    return fabric.recordIngestAlias(sessionId, ingestKey(item), existing);
  }

  #ingest(input: ArtifactIngest, file: ArtifactFile, metadata: Record<string, unknown>): AssetRef {
    const { sessionId, familyId, version, item } = input;
    const { verificationId, description } = input.metadata;
    const { contentDigest, totalBytes, localPath, isAvailable } = file;
    const isBeside = this.#hasOriginal(input, localPath);
    const title = isBeside ? this.#editedTitle(item) : titleOf(item, description);
    return this.#assetFabric.ingestAsset(sessionId, {
      ingestKey: ingestKey(item),
      assetId: artifactAssetId(sessionId, isBeside ? `${familyId} edited` : familyId),
      versionId: artifactVersionId(sessionId, item.id),
      versionNumber: version,
      // Imported files keep their names, which may be longer than the catalog takes.
      name: fittingTitle(item.name),
      kind: item.kind,
      shape: 'file',
      totalBytes,
      integrityStatus: contentDigest && verificationId ? 'verified' : unverifiedStatus(item, isAvailable),
      ...(contentDigest && { contentDigest }),
      ...(localPath && { replica: { runtimeLocator: localPath, state: isAvailable ? 'available' : 'offline' } }),
      metadata,
      listing: { title, description },
    });
  }

  /**
   * What other programs have made of a file is listed beside the original, as one material however often they save. The
   * versions of a text are those of its card.
   */
  #hasOriginal({ sessionId, familyId, item, metadata }: ArtifactIngest, localPath: string | undefined): boolean {
    const isEdited = metadata.provider === 'workspace.external' && item.parentItemIds?.length === 1;
    if (!isEdited || isTextFileName(item.name)) return false;
    const fabric = this.#assetFabric;
    // The file itself holds the edit by now.
    const listAvailableReplicas: IngestingFabric['listAvailableReplicas'] = (...version) =>
      fabric.listAvailableReplicas(...version).filter(({ runtimeLocator }) => runtimeLocator !== localPath);
    try {
      const original = fabric.getAsset(sessionId, artifactAssetId(sessionId, familyId));
      return isReadable({ listAvailableReplicas }, sessionId, original.versionId);
    } catch {
      // No library lists it.
      return false;
    }
  }

  #editedTitle({ name }: ArtifactItem): string {
    const { name: stem, ext } = parse(name);
    return `${this.#conversationCopy('asset.edited', { name: stem })}${ext}`;
  }
}

const longestTitle = 80;

/** Generated files are only numbered. People know them by what they asked for. */
function titleOf({ name }: ArtifactItem, description = ''): string | undefined {
  const [wish = ''] = description.trim().split('\n');
  return wish && /^ambrel-\d+\./.test(name) ? cutText(wish, longestTitle) : undefined;
}

function ingestKey(item: ArtifactItem): string {
  return `artifact-version:${item.id}`;
}

function unverifiedStatus({ localPath }: ArtifactItem, isAvailable: boolean): AssetIntegrity {
  return localPath && !isAvailable ? 'offline' : 'unverified';
}

function fileOf({ item: { contentHash, size, localPath }, isFileSeen }: ArtifactIngest): ArtifactFile {
  const path = localPath && isAbsolute(localPath) ? localPath : undefined;
  return {
    ...(isSha256(contentHash) && { contentDigest: contentHash }),
    totalBytes: size !== undefined && isSupportedLocalAssetSize(size) ? size : 0,
    ...(path && { localPath: path }),
    isAvailable: path !== undefined && (isFileSeen || existsSync(path)),
  };
}

function publicMetadata({ familyId, item, metadata }: ArtifactIngest): Record<string, unknown> {
  return {
    sourceItemId: item.id,
    sourceFamilyId: familyId,
    provider: publicProviderIdentifier(metadata.provider),
    ...(isDimension(item.width) && { width: item.width }),
    ...(isDimension(item.height) && { height: item.height }),
    ...(item.isDamaged && { isDamaged: true }),
    ...(metadata.verificationId && { verificationId: metadata.verificationId }),
  };
}

function isDimension(value: number | undefined): boolean {
  return Number.isSafeInteger(value) && value! > 0;
}
