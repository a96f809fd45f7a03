import type { ChildProcess } from 'node:child_process';
import { writeSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import { askFolders, type FolderAnswer, type FoldersToAsk, startAsking } from '../../platform/ask-folders.js';
import { listSilentFolders } from '../../platform/silent-folders.js';
import type { FolderQuestion, ToThread } from './watch-for-dead-drives.js';

// Watches the process in which it runs. That tells every five seconds that it is alive, and waits for answers about folders.

const silenceMs = 12_000;
const patienceMs = 3_000;
let timer: NodeJS.Timeout | undefined;

function awaitNextSign(folders: string[]): void {
  clearTimeout(timer);
  const watched = setTimeout(async () => {
    // It may only be busy, or the computer has slept.
    await askFolders(folders, () => {}, patienceMs);
    const silent = listSilentFolders();
    if (timer !== watched || silent.length === 0) return;
    writeSync(2, `[Agent Runtime] Ends because a folder does not answer: ${silent.join(', ')}\n`);
    process.kill(process.pid, 'SIGKILL');
  }, silenceMs);
  timer = watched;
}

const shared = workerData as Int32Array;
let asker = startAsker();
let question: FolderQuestion | undefined;

function startAsker(): ChildProcess {
  const child = startAsking(1);
  child.on(
    'message',
    (found: FolderAnswer) => found && found[0] === question?.folder && answer(found[1], found[2].length),
  );
  // Nobody could ask, so nobody knows better than to look into the folder.
  child.on('error', () => child === asker && answer(0, 0));
  return child;
}

function answer(drive: number, topLength: number): void {
  if (!question) return;
  Atomics.store(shared, 1, drive);
  Atomics.store(shared, 2, topLength);
  Atomics.store(shared, 0, question.number);
  Atomics.notify(shared, 0);
  question = undefined;
}

function ask(next: FolderQuestion): void {
  // It still waits for a dead drive.
  if (question) asker.kill('SIGKILL');
  if (question || !asker.connected) asker = startAsker();
  question = next;
  asker.send({ folders: [next.folder] } satisfies FoldersToAsk);
}

parentPort?.on('message', (message: ToThread) => {
  if ('folders' in message) awaitNextSign(message.folders);
  else ask(message);
});
