/*
 * Runs assertRoomForMedia against faked disk figures: it refuses a disk of known size with too
 * little free, and lets one of unknown size pass.
 */
import type { StatsFs } from 'node:fs';
import { statfs } from 'node:fs/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import { assertRoomForMedia } from './assert-room-for-media.js';

vi.mock('node:fs/promises', { spy: true });

// Free space is bavail times bsize: 100 blocks of 4,096 bytes are 409,600 bytes and too few,
// 100,000 blocks are 409,600,000 and enough.
it.each([
  ['that is almost full, nothing', { blocks: 1_000_000, bavail: 100, bsize: 4_096 }, 'No space left on device'],
  ['with room, media', { blocks: 1_000_000, bavail: 100_000, bsize: 4_096 }, undefined],
  ['that does not say how large it is, media', { blocks: 0, bavail: 0, bsize: 4_096 }, undefined],
  ['that cannot be asked, media', undefined, undefined],
])('lets a disk %s be ordered for', async (_, drive, refusal) => {
  onTestFinished(() => void vi.mocked(statfs).mockReset());
  if (drive) vi.mocked(statfs).mockResolvedValue(drive as StatsFs);
  else vi.mocked(statfs).mockRejectedValue(new Error('ENOSYS'));
  // A success gives undefined here, a refusal the error itself.
  const failure = await assertRoomForMedia(temporaryFolder()).catch((error: unknown) => error);
  if (refusal) expect(failure).toMatchObject({ code: 'storage_full', message: expect.stringContaining(refusal) });
  else expect(failure).toBeUndefined();
});
