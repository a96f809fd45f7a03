import { stat } from 'node:fs/promises';
import { Worker } from 'node:worker_threads';
import { listSilentFolders } from '../../platform/silent-folders.js';

const beatMs = 5_000;

/**
 * A drive may go away while this process looks into a folder there: then it waits for ever, and with it all other projects. So
 * a thread beside it ends the process, and the next one counts the folder as away. There is none while all projects lie
 * beside the database.
 */
export function watchForDeadDrives(listFolders: () => string[]): { end(): void } {
  let watcher: Worker | undefined;
  const logFailure = (error: unknown) => console.error('[Agent Runtime] Nobody watches for dead drives', error);
  const beat = async () => {
    const silent = listSilentFolders();
    const folders = listFolders().filter((path) => !silent.includes(path));
    if (folders.length === 0 && !watcher) return;
    // The threads that read files for this process may wait as well as itself.
    await stat(process.execPath).catch(() => {});
    if (!watcher) {
      watcher = new Worker(new URL('./dead-drives-thread.ts', import.meta.url));
      watcher.unref();
      watcher.on('error', logFailure);
    }
    watcher.postMessage(folders);
  };
  const timer = setInterval(() => void beat().catch(logFailure), beatMs).unref();
  return {
    end() {
      clearInterval(timer);
      void watcher?.terminate();
    },
  };
}
