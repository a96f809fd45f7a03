import { randomUUID } from 'node:crypto';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

/** Lends the bytes to the work as a file that only this user can read. */
export async function withStagedFile<Answer>(
  staged: { folder: string; extension: string; bytes: Uint8Array },
  work: (path: string) => Promise<Answer>,
): Promise<Answer> {
  await mkdir(staged.folder, { recursive: true, mode: 0o700 });
  const path = join(staged.folder, `${randomUUID()}${staged.extension}`);
  try {
    await writeFile(path, staged.bytes, { flag: 'wx', mode: 0o600 });
    return await work(path);
  } finally {
    // The scratch folder is emptied anyway, so a file that stays does no harm.
    await rm(path, { force: true }).catch(() => {});
  }
}
