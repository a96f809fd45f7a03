import { statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { Worker } from 'node:worker_threads';
import { askFolders } from '../../platform/ask-folders.js';
import { type FolderAnswer, listSilentFolders, watchFolders } from '../../platform/silent-folders.js';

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
  /** Called every few seconds, and when folders fall silent, with all that are: the host reads files, too. */
  tellHost(silent: string[]): void;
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
  const { databasePath, listFolders, tellHost, onSilent, onReturn } = input;
  /** Shared with the thread: the number of the last question that was answered, the drive that it has found, and how long the path is where that begins. */
  const answer = new Int32Array(new SharedArrayBuffer(12));
  const ownDrive = statSync(databasePath).dev | 0;
  let thread: Worker | undefined;
  let number = 0;
  const logFailure = (error: unknown) => console.error('[Agent Runtime] Nobody watches for dead drives', error);
  const tell = (message: ToThread) => thread?.postMessage(message);

  /** Holds this process up, as the drive would. */
  const ask = (folder: string): FolderAnswer | undefined => {
    number += 1;
    tell({ folder, number });
    const endMs = performance.now() + patienceMs;
    for (let last = Atomics.load(answer, 0); last !== number; last = Atomics.load(answer, 0)) {
      const leftMs = endMs - performance.now();
      if (leftMs <= 0) return undefined;
      Atomics.wait(answer, 0, last, leftMs);
    }
    return { drive: Atomics.load(answer, 1), top: folder.slice(0, Atomics.load(answer, 2)) };
  };
  const waitForReturn = () => {
    console.warn(`[Agent Runtime] Counts as away what does not answer: ${listSilentFolders().join(', ')}`);
    tellHost(listSilentFolders());
    onSilent();
    const hearOfReturn = (folder: string) => {
      tellHost(listSilentFolders());
      onReturn(folder);
    };
    askFolders(listSilentFolders(), hearOfReturn).catch(logFailure);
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
    const all = listFolders();
    if (all.length > 0) tellHost(silent);
    const folders = all.filter((path) => !silent.includes(path));
    if (folders.length === 0 && !thread) return;
    if (!thread) {
      start();
      // The next look may already wait for ever.
      tell({ folders: all });
    }
    watchFolders(folders, watcher);
    // The threads that read files for this process may wait as well as itself.
    await stat(process.execPath).catch(() => {});
    // Those that are silent, too: some look may have found another way there.
    tell({ folders: all });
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
