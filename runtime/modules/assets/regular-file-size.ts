/*
 * Measures a file on disk, and tells one that is missing from one that is there but unusable by
 * the type of error.
 */
import { lstatSync } from 'node:fs';
import { isSupportedLocalAssetSize } from '../../../shared/files/asset-size-policy.js';
import { ReplicaUnavailableError } from './replica-unavailable-error.js';

/** Fails for anything but a plain file. */
export function regularFileSize(path: string): number {
  // lstat does not follow links, so a symbolic link is refused below.
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status) throw new ReplicaUnavailableError();
  if (!status.isFile() || !isSupportedLocalAssetSize(status.size)) {
    throw new Error('Asset is not a readable regular file or has an invalid size');
  }
  return status.size;
}
