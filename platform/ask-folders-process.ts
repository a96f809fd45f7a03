import { readdir } from 'node:fs/promises';
import { join } from 'node:path';

// Tells of each folder named in its arguments when that has answered, be it with an error.

const tell = (message: string | null) => void process.send?.(message, undefined, undefined, () => {});

// An orderly end would wait for the questions.
process.once('disconnect', () => process.kill(process.pid, 'SIGKILL'));
tell(null);
await Promise.all(
  process.argv.slice(2).map(async (folder) => {
    // What the system remembers of a folder it also tells without the drive; its entries it asks for anew.
    await readdir(join(folder, '.ambrel')).catch(() => {});
    tell(folder);
  }),
);
process.disconnect?.();
