import { fileContentIdentity } from '../../project-folder/atomic-files.js';
import { readFileIdentity } from '../../project-folder/identify-file.js';
import type { AssetFabricGateway, AssetVersionDetail } from '../asset-fabric/asset-fabric.js';
import { ReplicaUnavailableError } from '../assets/replica-unavailable-error.js';

type Replicas = Pick<AssetFabricGateway, 'listAvailableReplicas'>;

export interface InspectedReplica {
  localPath: string;
  size: number;
  contentHash: string;
}

/**
 * A file that holds the very content of the version. One that does not may next time, as when it was still being
 * synchronised or its drive was away, so nothing is stored about it.
 */
export async function resolveInspectableReplica(
  replicas: Replicas,
  sessionId: string,
  { versionId, totalBytes, contentDigest }: AssetVersionDetail,
): Promise<InspectedReplica> {
  for (const { runtimeLocator: localPath } of replicas.listAvailableReplicas(sessionId, versionId)) {
    const identity = await readFileIdentity(localPath, messages).catch(() => undefined);
    if (!identity) continue;
    const { byteSize: size, contentHash } = identity;
    const isSame = (!totalBytes || size === totalBytes) && (!contentDigest || contentHash === contentDigest);
    if (isSame) return { localPath, size, contentHash };
  }
  throw new ReplicaUnavailableError();
}

/** Finds such a file at once, after `resolveInspectableReplica` has read it. */
export function findKnownReplica(
  replicas: Replicas,
  sessionId: string,
  { versionId, contentDigest }: AssetVersionDetail,
): string | undefined {
  return replicas
    .listAvailableReplicas(sessionId, versionId)
    .map(({ runtimeLocator }) => runtimeLocator)
    .find((path) => {
      try {
        const { contentHash } = fileContentIdentity(path);
        return !contentDigest || contentHash === contentDigest;
      } catch {
        // Gone, or its drive is away: another may do.
        return false;
      }
    });
}

const messages = {
  notRegular: 'Asset replica is not a regular file',
  cutShort: 'Asset replica changed while it was read',
};
