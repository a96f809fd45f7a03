import { resolve } from 'node:path';
import { inspectImportedAssetFile } from '../../platform/inspect-imported-asset-file.js';
import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';

/** The path of the file, which still holds what the runtime said. */
export async function verifiedFile(file: AssetAccessDescriptor): Promise<string> {
  const { runtimeLocator, totalBytes, contentHash, name } = file;
  const found = await inspectImportedAssetFile(runtimeLocator);
  if (found.totalBytes !== totalBytes || found.contentHash !== contentHash) {
    throw new Error(`Resource ${name} changed before it was copied to the Clipboard`);
  }
  return resolve(runtimeLocator);
}
