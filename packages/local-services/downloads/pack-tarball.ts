import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { create } from 'tar';

/** The files as a package for npm: compressed, in a folder called `package`. */
export async function packTarball(files: Record<string, string | Uint8Array>): Promise<Buffer> {
  const folder = await mkdtemp(join(tmpdir(), 'ambrel-package-'));
  try {
    for (const [path, content] of Object.entries(files)) {
      await mkdir(dirname(join(folder, path)), { recursive: true });
      await writeFile(join(folder, path), content);
    }
    // Without owners and times the same files always give the same bytes.
    const options = { cwd: folder, gzip: true, portable: true, prefix: 'package', mtime: new Date(0) };
    return await buffer(create(options, Object.keys(files)));
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
