import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';

/** Removes what programs have written for a runtime that was killed, which can be an installation half done. */
export async function clearAbandonedTasks(root: string, runtimeStartedAt = performance.timeOrigin): Promise<void> {
  const names = await readdir(root).catch(() => []); // no program has run there yet
  await Promise.all(
    names.map(async (name) => {
      const folder = join(root, name);
      const { birthtimeMs, mtimeMs } = await stat(folder).catch(() => ({ birthtimeMs: Infinity, mtimeMs: Infinity }));
      // Some file systems do not know when a folder was made.
      if ((birthtimeMs || mtimeMs) < runtimeStartedAt)
        await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    }),
  );
}
