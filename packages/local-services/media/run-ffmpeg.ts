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
  const [made] = await runFfmpegForAll(files, [...args, result], [result]);
  return made as Buffer;
}

/** Runs ffmpeg once for several files, which the arguments name too: starting it costs as much as encoding a track. */
export async function runFfmpegForAll(
  files: Record<string, Uint8Array>,
  args: readonly string[],
  results: readonly string[],
): Promise<Buffer[]> {
  const folder = await mkdtemp(join(tmpdir(), 'ambrel-media-'));
  try {
    for (const [name, bytes] of Object.entries(files)) await writeFile(join(folder, name), bytes);
    await promisify(execFile)('ffmpeg', ['-loglevel', 'error', ...args], { cwd: folder });
    return await Promise.all(results.map((result) => readFile(join(folder, result))));
  } catch (error) {
    const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT';
    throw isMissing ? new Error('Videos and sound need ffmpeg, which is not installed on this machine') : error;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
