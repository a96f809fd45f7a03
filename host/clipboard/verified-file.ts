import { constants, copyFile, lstat } from 'node:fs/promises';
import { readVerifiedAssetBytes } from '../../platform/asset-file-broker.js';
import { inspectImportedAssetFile } from '../../platform/inspect-imported-asset-file.js';
import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';

const changed = ({ name }: AssetAccessDescriptor, cause?: unknown) =>
  new Error(`Resource ${name} changed before it was copied to the Clipboard`, { cause });

/** What the file holds, if that is what the runtime said. */
export function readVerifiedFile(file: AssetAccessDescriptor, maxBytes: number): Promise<Uint8Array> {
  return readVerifiedAssetBytes(file, maxBytes).catch((cause) => Promise.reject(changed(file, cause)));
}

/**
 * Copies the file. What counts is that the copy holds what the runtime said: a command may exchange the file between any look at
 * it and the copying, also for a link to something else of the user.
 */
export async function copyVerifiedFile(file: AssetAccessDescriptor, copy: string): Promise<void> {
  const { runtimeLocator } = file;
  // A named pipe would keep us waiting for somebody who writes to it.
  if (!(await lstat(runtimeLocator)).isFile()) throw changed(file);
  await copyFile(runtimeLocator, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
  const { totalBytes, contentHash } = await inspectImportedAssetFile(copy);
  if (totalBytes !== file.totalBytes || contentHash !== file.contentHash) throw changed(file);
}
