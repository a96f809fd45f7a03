import { startUnreferencedTimer } from './unreferenced-timer.js';

const pauseMs = 1_000;
const fullDisk: readonly unknown[] = ['SQLITE_FULL', 'ENOSPC', 'EDQUOT'];

/**
 * Writes down how work has ended, which must not stay open for ever because the disk is full: then it is tried again until
 * there is room, or the process ends. Any other failure is the caller's.
 */
export function onceThereIsRoom(write: () => void): void {
  try {
    write();
  } catch (error) {
    if (!fullDisk.includes((error as { code?: unknown }).code)) throw error;
    startUnreferencedTimer(pauseMs, () => {
      try {
        onceThereIsRoom(write);
      } catch (failure) {
        console.error('[Agent Runtime] The next start notes the end of what has failed on a full disk', failure);
      }
    });
  }
}
