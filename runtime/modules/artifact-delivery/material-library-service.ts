import type { AssetAccessDescriptor } from '../../../shared/contracts/assets.js';
import { isSha256 } from '../../../shared/values/is-sha256.js';
import { type AssetLabel, inspectRuntimeAssetFile } from '../../project-folder/asset-file-guards.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import { findReadableReplica } from '../assets/find-readable-replica.js';
import type { ManagedAssetImportService } from '../assets/managed-asset-import-service.js';
import { regularFileSize } from '../assets/regular-file-size.js';
import { ReplicaUnavailableError } from '../assets/replica-unavailable-error.js';

export interface MaterialLibraryDependencies {
  assetFabric: AssetFabricGateway;
  managedAssetImports: Pick<ManagedAssetImportService, 'copy'>;
  safeAssetLabel: AssetLabel;
}

/** Where the files of the user's collection of media are. */
export class MaterialLibraryService {
  readonly #deps: MaterialLibraryDependencies;

  constructor(deps: MaterialLibraryDependencies) {
    this.#deps = deps;
  }

  /** The file of a version, with the size and digest that its bytes must have. Whoever reads it checks them on the way. */
  resolveAccess(sessionId: string, versionId: string): AssetAccessDescriptor {
    const { assetFabric, safeAssetLabel } = this.#deps;
    const { shape, name, mediaKind, totalBytes } = assetFabric.getVersion(sessionId, versionId);
    if (shape !== 'file') throw new Error('Asset preview currently supports only single-file versions');
    const replica = findReadableReplica(assetFabric, sessionId, versionId);
    const { assetRef, replicaId, connectorId, runtimeLocator, state, contentDigest } = replica;
    if (state !== 'available') throw new ReplicaUnavailableError();
    const size = regularFileSize(runtimeLocator);
    // 0 stands for a size that nobody recorded.
    if (totalBytes > 0 && size !== totalBytes) throw new Error('Asset size does not match the immutable version');
    return {
      sessionId,
      itemId: versionId,
      assetRef,
      replicaId,
      connectorId,
      runtimeLocator,
      name: safeAssetLabel(name),
      kind: mediaKind,
      totalBytes: size,
      contentHash: isSha256(contentDigest) ? contentDigest : inspectRuntimeAssetFile(runtimeLocator).contentHash,
    };
  }

  /** Gives the version a copy that belongs to the library alone, and its path. */
  async ensureManagedReplica(sessionId: string, versionId: string): Promise<string> {
    const { assetFabric, managedAssetImports } = this.#deps;
    const { name, kind, runtimeLocator, totalBytes, contentHash } = this.resolveAccess(sessionId, versionId);
    const source = { id: versionId, name, kind, localPath: runtimeLocator, size: totalBytes, contentHash };
    const { localPath } = await managedAssetImports.copy(source);
    const replica = { connectorId: 'managed.library', runtimeLocator: localPath };
    assetFabric.recordAvailableFileReplica(sessionId, versionId, replica);
    return localPath;
  }
}
