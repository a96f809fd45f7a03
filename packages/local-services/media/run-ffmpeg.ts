import { execFile } from 'node:child_process';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

/** Runs ffmpeg beside the given files, which the arguments name, and answers the file that it made. */
export async function runFfmpeg(
  files: Record<string, Uint8Array>,
  args: readonly string[],
  result: string,
): Promise<Buffer> {
  const folder = await mkdtemp(join(tmpdir(), 'ambrel-media-'));
  try {
    for (const [name, bytes] of Object.entries(files)) await writeFile(join(folder, name), bytes);
    await promisify(execFile)('ffmpeg', ['-loglevel', 'error', ...args, result], { cwd: folder });
    return await readFile(join(folder, result));
  } catch (error) {
    const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT';
    throw isMissing ? new Error('Videos and sound need ffmpeg, which is not installed on this machine') : error;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
