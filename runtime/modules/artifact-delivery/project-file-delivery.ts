import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { isSha256 } from '../../../shared/values/is-sha256.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import { projectConnectorId } from '../asset-fabric/asset-replicas.js';
import type { ProjectArtifactDeliveryRepository, ProjectDeliveryKey } from './project-artifact-delivery-repository.js';

/** `source` is what the user or an agent brought in; it goes to `assets/`, a result to `outputs/`. */
export type ProjectDeliveryRole = 'source' | 'output';

/** A version in the folder of a project. */
export interface CompletedProjectDelivery {
  absolutePath: string;
  relativePath: string;
  /** True when the same content lay there already. */
  reused: boolean;
  versionId: string;
  projectId: string;
  folderId: string;
  role: ProjectDeliveryRole;
}

/** An item whose content is known exactly, and where it lies. Only such ones are delivered. */
export type ImmutableFileItem = ArtifactItem &
  Required<Pick<ArtifactItem, 'assetRef' | 'localPath' | 'contentHash' | 'size'>>;

export function isImmutableFileItem(item: ArtifactItem): item is ImmutableFileItem {
  const { assetRef, localPath, contentHash, size = 0 } = item;
  return assetRef?.shape === 'file' && !!localPath && isSha256(contentHash) && size >= 1;
}

/** Notes that the file holds the version for its project. Joins the transaction of the caller. */
export function completeDelivery(
  {
    repository,
    assetFabric,
  }: {
    repository: ProjectArtifactDeliveryRepository;
    assetFabric: Pick<AssetFabricGateway, 'recordAvailableFileReplica'>;
  },
  sessionId: string,
  key: ProjectDeliveryKey,
  { absolutePath, relativePath }: Pick<CompletedProjectDelivery, 'absolutePath' | 'relativePath'>,
): void {
  const replica = { connectorId: projectConnectorId(key.folderId), runtimeLocator: absolutePath };
  assetFabric.recordAvailableFileReplica(sessionId, key.versionId, replica);
  repository.markDeliveryCompleted(key, relativePath);
}
