import { readdir, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { FoldersToAsk } from './ask-folders.js';

// Hears of folders, and tells of each when that has answered, be it with an error, on which drive it lies, and where that begins.

const tell = (message: [folder: string, drive: number, top: string] | null) =>
  void process.send?.(message, undefined, undefined, () => {});

// An orderly end would wait for the questions.
process.once('disconnect', () => process.kill(process.pid, 'SIGKILL'));
process.on('message', ({ folders, patienceMs }: FoldersToAsk) => {
  if (patienceMs !== undefined) setTimeout(tell, patienceMs, null);
  for (const folder of folders) void ask(folder);
});

async function ask(folder: string): Promise<void> {
  // What the system remembers of a folder it also tells without the drive; its entries it asks for anew.
  await readdir(join(folder, '.ambrel')).catch(() => {});
  const status = await stat(folder).catch(() => {});
  let top = folder;
  while (status && dirname(top) !== top && (await stat(dirname(top)).catch(() => {}))?.dev === status.dev)
    top = dirname(top);
  tell([folder, status?.dev ?? 0, top]);
}
