import { type ChildProcess, fork } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { listSilentFolders, setSilent } from './silent-folders.js';

/** A local folder answers within a millisecond, one in a network within some. */
const usualPatienceMs = 150;
/** The process that asks may start slowly, on a machine that has much else to do. */
const startLimitMs = 2_000;
/** The drive may have come back at the same place, while the question went to what was there before. */
const askAgainMs = 30_000;
/** Node.js knows no more. */
const mostThreads = 1_024;

/**
 * Asks folders whether they answer, in a process of its own: whoever asks a dead drive waits for as long as it is dead.
 * Resolves within a moment. Those that have not answered by then are silent until they do, and `onReturn` hears of each, as of
 * those that were silent before.
 */
export async function askFolders(
  folders: readonly string[],
  onReturn: (folder: string) => void,
  patienceMs = usualPatienceMs,
): Promise<void> {
  const waiting = new Set(folders);
  if (waiting.size === 0) return;
  await new Promise<void>((resolve) => {
    // This timer keeps the process alive: it may have nothing else to do yet. Where it was busy, the answers are there already.
    const timer = setTimeout(() => setImmediate(resolve), startLimitMs + patienceMs);
    const end = () => {
      clearTimeout(timer);
      resolve();
    };
    ask(waiting, {
      patienceMs,
      onPatienceOver: end,
      onAnswer(folder) {
        if (listSilentFolders().includes(folder)) {
          setSilent(folder, false);
          onReturn(folder);
        }
        if (waiting.size === 0) end();
      },
    });
  });
  for (const folder of waiting) setSilent(folder, true);
}

interface AnswerListeners {
  patienceMs: number;
  onPatienceOver(): void;
  onAnswer(folder: string): void;
}

/** Takes away each folder that has answered, and goes on until none is left. */
function ask(waiting: Set<string>, listeners: AnswerListeners): void {
  const child = startAsking(waiting.size);
  child.send({ folders: [...waiting], patienceMs: listeners.patienceMs } satisfies FoldersToAsk);
  const hear = (folder: string) => {
    if (waiting.delete(folder)) listeners.onAnswer(folder);
    if (waiting.size === 0 && child.connected) child.disconnect();
  };
  let isToAskAgain = false;
  const again = setTimeout(() => {
    isToAskAgain = true;
    child.kill('SIGKILL');
  }, askAgainMs).unref();
  const end = () => {
    clearTimeout(again);
    if (isToAskAgain && waiting.size > 0) ask(waiting, listeners);
    // Nobody could ask, so nobody knows better than to look into the folders.
    else for (const folder of [...waiting]) hear(folder);
  };
  child.on('message', (answer: FolderAnswer) => (answer ? hear(answer[0]) : listeners.onPatienceOver()));
  child.on('exit', end);
  child.on('error', () => child.pid === undefined && end());
}

export interface FoldersToAsk {
  folders: string[];
  /** The asking process measures it, because ours may be busy. */
  patienceMs?: number;
}

/** Posted for each folder that has answered, and once when the patience is over. */
export type FolderAnswer = [folder: string, drive: number, top: string] | null;

/** Starts a process that gets `FoldersToAsk`. */
export function startAsking(mostSilent: number): ChildProcess {
  const child = fork(fileURLToPath(new URL('./ask-folders-process.ts', import.meta.url)), [], {
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    execArgv: [],
    // Each question may keep a thread for ever.
    env: { ...process.env, UV_THREADPOOL_SIZE: String(Math.min(mostSilent, mostThreads)) },
    // On Windows it would else open a console. The types do not know this option.
    ...({ windowsHide: true } as object),
  });
  child.unref();
  child.channel?.unref();
  return child;
}
