import { lstatSync } from 'node:fs';
import type { JustSeenFiles } from '../../project-folder/just-seen-files.js';
import type { AssetFabricGateway, RuntimeReplica } from '../asset-fabric/asset-fabric.js';

export type ReplicaReads = Pick<AssetFabricGateway, 'resolveReplicaForRuntime' | 'listAvailableReplicas'>;

/** A replica, with the size of the file where it is in its place. */
export type FoundReplica = RuntimeReplica & { fileSize?: number };

/** The best copy that is in its place. Without one it is the best of all, and whoever reads it finds out what is wrong. */
export function findReadableReplica(
  replicas: ReplicaReads,
  sessionId: string,
  versionId: string,
  seenFiles?: Pick<JustSeenFiles, 'sizeOf'>,
): FoundReplica {
  const best = replicas.resolveReplicaForRuntime(sessionId, versionId);
  const seenSize = seenFiles?.sizeOf(best.runtimeLocator);
  // One that we have changed since is looked at again.
  const fileSize = seenSize === best.totalBytes ? seenSize : sizeInPlace(best);
  if (fileSize !== undefined) return Object.assign(best, { fileSize });
  return replicas.listAvailableReplicas(sessionId, versionId).find(isInPlace) ?? best;
}

/** Whether the version can be shown and placed now, as far as one can tell without reading it. */
export function isReadable(
  replicas: Pick<ReplicaReads, 'listAvailableReplicas'>,
  sessionId: string,
  versionId: string,
): boolean {
  return replicas.listAvailableReplicas(sessionId, versionId).some(isInPlace);
}

const isInPlace = (replica: RuntimeReplica) => sizeInPlace(replica) !== undefined;

function sizeInPlace({ runtimeLocator, totalBytes }: RuntimeReplica): number | undefined {
  try {
    const status = lstatSync(runtimeLocator, { throwIfNoEntry: false });
    // 0 stands for a size that nobody recorded.
    return status?.isFile() && (totalBytes === 0 || status.size === totalBytes) ? status.size : undefined;
  } catch {
    // On a drive that does not answer, or in a folder that is closed to us.
    return undefined;
  }
}
