import { writeSync } from 'node:fs';
import { parentPort } from 'node:worker_threads';
import { askFolders } from '../../platform/ask-folders.js';
import { listSilentFolders } from '../../platform/silent-folders.js';

// Hears every five seconds from the thread that it watches, with the folders into which that may look.

const silenceMs = 12_000;
const patienceMs = 3_000;
let timer: NodeJS.Timeout | undefined;

parentPort?.on('message', (folders: string[]) => {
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
});
