import { existsSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { inspectRuntimeAssetFile } from '../../project-folder/asset-file-guards.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import { isReadable } from '../assets/find-readable-replica.js';
import type { SampleAssetFile } from './sqlite-sample-workspace-repository.js';

type RepairingFabric = Pick<AssetFabricGateway, 'getVersion' | 'listAvailableReplicas' | 'recordAvailableFileReplica'>;

/** Lists files of the sample again whose assets have no other place. Gives their number. */
export function repairSampleAssets(assetFabric: RepairingFabric, files: readonly SampleAssetFile[]): number {
  return files.filter((file) => repair(assetFabric, file)).length;
}

function repair(assetFabric: RepairingFabric, { sessionId, versionId, path }: SampleAssetFile): boolean {
  try {
    // First, because every start asks and to read the files takes long.
    if (isReadable(assetFabric, sessionId, versionId) || !isAbsolute(path) || !existsSync(path)) return false;
    const { shape, totalBytes, contentDigest } = assetFabric.getVersion(sessionId, versionId);
    const { size, contentHash } = inspectRuntimeAssetFile(path);
    if (shape !== 'file' || totalBytes !== size || contentDigest !== contentHash) return false;
    assetFabric.recordAvailableFileReplica(sessionId, versionId, {
      connectorId: 'sample.workspace',
      runtimeLocator: path,
    });
    return true;
  } catch {
    // The card of this file says that it is missing, and the others go on.
    return false;
  }
}
