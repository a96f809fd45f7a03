import { mkdir, statfs } from 'node:fs/promises';
import { MAX_GENERATED_IMAGE_BYTES } from '../../../shared/files/asset-size-policy.js';
import { DomainError } from '../../kernel/domain-error.js';

/** Fails while the disk could not even take a picture: nobody should pay for what cannot be kept, or not even be noted. */
export async function assertRoomForMedia(artifactRoot: string): Promise<void> {
  await mkdir(artifactRoot, { recursive: true });
  // Some network drives do not say how large they are, or cannot be asked.
  const { blocks, bavail, bsize } = await statfs(artifactRoot).catch(() => ({ blocks: 0, bavail: 0, bsize: 0 }));
  if (blocks === 0 || bavail * bsize >= MAX_GENERATED_IMAGE_BYTES) return;
  throw new DomainError('storage_full', 'No space left on device for the result, so nothing was ordered');
}
