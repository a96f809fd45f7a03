/*
 * Reads the file of an artifact into memory and gives its bytes out only if they match the hash,
 * and the size where one is known, in the item's record.
 */
import { fstatSync, readFileSync } from 'node:fs';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { withOpenFile } from '../../project-folder/identify-file.js';
import { openRuntimeFileNoFollow } from '../../project-folder/open-runtime-file.js';

/**
 * Inclusive: a file of exactly 52,428,800 bytes still passes.
 */
const maxBytes = 50 * 1024 ** 2;

/** The bytes of the item, proven to be those that it stands for. */
export function readArtifact({ localPath, size, contentHash }: ArtifactItem): Buffer {
  if (!localPath) throw new Error('Artifact lacks a Runtime file locator');
  // The checks and the reading share one descriptor, so a path that is pointed elsewhere meanwhile
  // changes nothing.
  const bytes = withOpenFile(openRuntimeFileNoFollow(localPath, 'Artifact'), (descriptor) => {
    const status = fstatSync(descriptor);
    if (!status.isFile() || status.size > maxBytes) {
      throw new Error('Artifact must be a regular file no larger than 50 MB');
    }
    return readFileSync(descriptor);
  });
  if (sha256Hex(bytes) !== contentHash) {
    throw new Error('Artifact content hash does not match the candidate record');
  }
  // Only a missing size skips this; a recorded 0 is compared.
  if (size !== undefined && bytes.length !== size) {
    throw new Error('Artifact file size does not match the candidate record');
  }
  return bytes;
}
