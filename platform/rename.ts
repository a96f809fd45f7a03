import * as fs from 'node:fs';
import * as files from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';

/** Half a second in all. */
const pausesMs = [10, 20, 40, 80, 150, 200];

/**
 * The one way to rename files and folders. On Windows it fails while a virus scanner, an indexer or OneDrive reads what is to be
 * renamed or replaced, so both functions try again for half a second. The platform is an argument for tests.
 */
export function renameSync(from: string, to: string, platform: NodeJS.Platform = process.platform): void {
  for (const pauseMs of pausesMs) {
    try {
      fs.renameSync(from, to);
      return;
    } catch (error) {
      if (!isInUse(error, platform)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pauseMs);
    }
  }
  fs.renameSync(from, to);
}

export async function rename(from: string, to: string, platform: NodeJS.Platform = process.platform): Promise<void> {
  for (const pauseMs of pausesMs) {
    try {
      await files.rename(from, to);
      return;
    } catch (error) {
      if (!isInUse(error, platform)) throw error;
      await delay(pauseMs);
    }
  }
  await files.rename(from, to);
}

function isInUse(error: unknown, platform: NodeJS.Platform): boolean {
  return platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(String((error as NodeJS.ErrnoException).code));
}
