import { statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { Worker } from 'node:worker_threads';
import { askFolders } from '../../platform/ask-folders.js';
import { listSilentFolders, watchFolders } from '../../platform/silent-folders.js';

const beatMs = 5_000;
/** A disk that sleeps needs some seconds to wake. Well below the time after which the thread ends this process. */
const patienceMs = 6_000;

/** What the thread hears: that this process is alive, with the folders into which it may look, or what it asks. */
export type ToThread = { folders: string[] } | FolderQuestion;
export interface FolderQuestion {
  folder: string;
  number: number;
}

export interface WatchForDeadDrivesInput {
  databasePath: string;
  /** The folders of projects that may lie on another drive than the database. */
  listFolders(): string[];
  /** Called when folders have fallen silent, and with each that answers again. */
  onSilent(): void;
  onReturn(folder: string): void;
}

/**
 * A drive may go away while this process works: whoever looked into a folder there would wait for ever, and with it all other
 * projects. So before a look a thread has the folder asked, and where it does not answer, all on its drive count as away. One
 * that goes away between question and look still holds this process up; then the thread ends it, and the next one works on
 * without the folder. There is no thread while all projects lie beside the database.
 */
export function watchForDeadDrives(input: WatchForDeadDrivesInput): { end(): void } {
  const { databasePath, listFolders, onSilent, onReturn } = input;
  /** Shared with the thread: the number of the last question that was answered, and the drive that it has found. */
  const answer = new Int32Array(new SharedArrayBuffer(8));
  const ownDrive = statSync(databasePath).dev | 0;
  let thread: Worker | undefined;
  let number = 0;
  const logFailure = (error: unknown) => console.error('[Agent Runtime] Nobody watches for dead drives', error);
  const tell = (message: ToThread) => thread?.postMessage(message);

  /** Holds this process up, as the drive would. */
  const ask = (folder: string): number | undefined => {
    number += 1;
    tell({ folder, number });
    const endMs = performance.now() + patienceMs;
    for (let last = Atomics.load(answer, 0); last !== number; last = Atomics.load(answer, 0)) {
      const leftMs = endMs - performance.now();
      if (leftMs <= 0) return undefined;
      Atomics.wait(answer, 0, last, leftMs);
    }
    return Atomics.load(answer, 1);
  };
  const waitForReturn = () => {
    console.warn(`[Agent Runtime] Counts as away what does not answer: ${listSilentFolders().join(', ')}`);
    onSilent();
    askFolders(listSilentFolders(), onReturn).catch(logFailure);
  };
  const watcher = { ownDrive, ask, onSilent: () => void setImmediate(waitForReturn) };

  const start = () => {
    thread = new Worker(new URL('./dead-drives-thread.ts', import.meta.url), { workerData: answer });
    thread.unref();
    thread.on('error', (error) => {
      clearInterval(timer);
      watchFolders([], watcher);
      logFailure(error);
    });
  };

  const beat = async () => {
    const silent = listSilentFolders();
    const folders = listFolders().filter((path) => !silent.includes(path));
    if (folders.length === 0 && !thread) return;
    if (!thread) start();
    watchFolders(folders, watcher);
    // The threads that read files for this process may wait as well as itself.
    await stat(process.execPath).catch(() => {});
    tell({ folders });
  };
  const begin = () => void beat().catch(logFailure);
  begin();
  const timer = setInterval(begin, beatMs).unref();
  return {
    end() {
      clearInterval(timer);
      watchFolders([], watcher);
      void thread?.terminate();
    },
  };
}
