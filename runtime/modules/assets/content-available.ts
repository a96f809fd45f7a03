import { lstatSync } from 'node:fs';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { fileContentIdentity } from '../../project-folder/atomic-files.js';

/** Files are recorded just after they were written, and not every clock and drive is exact. */
const toleranceMs = 10_000;

/**
 * Whether the version can be had again. Its file may lie where other programs write, so it may have gone or hold something
 * else by now. An item without a file of its own, such as a text, is always there.
 */
export function contentAvailable(item: ArtifactItem | undefined, recordedAt: string): boolean {
  if (!item?.localPath) return item !== undefined;
  const { localPath, size, contentHash } = item;
  try {
    const status = lstatSync(localPath, { throwIfNoEntry: false });
    if (!status?.isFile() || (size !== undefined && status.size !== size)) return false;
    const isUntouched = status.mtimeMs <= Date.parse(recordedAt) + toleranceMs;
    return isUntouched || contentHash === undefined || fileContentIdentity(localPath).contentHash === contentHash;
  } catch {
    // On a drive that does not answer, or in a folder that is closed to us.
    return false;
  }
}
