import { existsSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { cutText } from '../../../platform/file-names.js';
import type { ArtifactItem, AssetRef } from '../../../shared/contracts/assets.js';
import { isSupportedLocalAssetSize } from '../../../shared/files/asset-size-policy.js';
import { isSha256 } from '../../../shared/values/is-sha256.js';
import { artifactAssetId, artifactVersionId } from '../asset-fabric/artifact-identities.js';
import type { AssetFabricGateway, AssetIntegrity } from '../asset-fabric/asset-fabric.js';
import { publicProviderIdentifier } from '../asset-fabric/asset-metadata.js';
import { fittingTitle } from '../asset-fabric/asset-names.js';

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
>;

/** Lists artifact versions in the catalog of assets, in the library of the project. Joins the caller's transaction. */
export class ArtifactAssetIngestService {
  readonly #assetFabric: IngestingFabric;

  constructor(assetFabric: IngestingFabric) {
    this.#assetFabric = assetFabric;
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

  #ingest(
    { sessionId, familyId, version, item, metadata: { verificationId, description } }: ArtifactIngest,
    { contentDigest, totalBytes, localPath, isAvailable }: ArtifactFile,
    metadata: Record<string, unknown>,
  ): AssetRef {
    return this.#assetFabric.ingestAsset(sessionId, {
      ingestKey: ingestKey(item),
      assetId: artifactAssetId(sessionId, familyId),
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
      listing: { title: titleOf(item, description), description },
    });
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
    ...(metadata.verificationId && { verificationId: metadata.verificationId }),
  };
}

function isDimension(value: number | undefined): boolean {
  return Number.isSafeInteger(value) && value! > 0;
}
