import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { chmod, lstat, mkdir, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { basename, join, parse } from 'node:path';
import { blankMediaNotes } from '../../platform/blank-media-notes.js';
import { lookInto } from '../../platform/byte-source.js';
import { copyPictureForOthers } from '../../platform/copy-for-others.js';
import { rename } from '../../platform/rename.js';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { formatOfBytes } from '../../shared/files/media-formats.js';
import { copyContentAside } from '../project-folder/copy-content.js';
import { readOwnSha256 } from '../project-folder/identify-file.js';

/** Nobody uploads for so long. */
const mostUnusedMs = 24 * 60 * 60_000;

/**
 * Makes a copy in the folder for whoever gets the file: with all that people see and hear of it, and without what cameras and
 * programs note beside that. As long as the file is the same, so is the path of its copy. The file itself is never sent: a command
 * may put a link into its place at any moment. With a hash the file must hold just that.
 */
export async function copyToSend(path: string, folder: string, contentHash?: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  await removeUnused(folder);
  const { dev, ino, size, ctimeNs } = await lstat(path, { bigint: true });
  const place = join(folder, sha256Hex([dev, ino, size, ctimeNs, contentHash].join()).slice(0, 32));
  const unfinished = join(folder, randomUUID());
  try {
    if (!existsSync(place)) {
      await mkdir(unfinished);
      const copy = join(unfinished, basename(path));
      await copyContentAside(path, copy);
      await chmod(copy, 0o600);
      if (contentHash !== undefined && (await readOwnSha256(copy)) !== contentHash) {
        throw new Error(`${basename(path)} has changed since it was approved`);
      }
      await removeNotes(copy);
      // Somebody else may have made the same.
      await rename(unfinished, place).catch((error) => {
        if (!existsSync(place)) throw error;
      });
    }
    await utimes(place, new Date(), new Date());
    const [name] = await readdir(place);
    return join(place, name!);
  } finally {
    await rm(unfinished, { recursive: true, force: true });
  }
}

async function removeNotes(path: string): Promise<void> {
  const isPicture = formatOfBytes(
    'image',
    lookInto(path, ({ read }) => read(0, 12)),
  );
  if (!isPicture) return blankMediaNotes(path);
  const { dir, base, name } = parse(path);
  const copy = await copyPictureForOthers(await readFile(path), { name: base, purpose: 'work' });
  await rm(path);
  await writeFile(join(dir, name + copy!.extension), copy!.bytes);
}

async function removeUnused(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    const path = join(folder, name);
    const status = await stat(path).catch(() => undefined);
    if (status && Date.now() - status.mtimeMs > mostUnusedMs) await rm(path, { recursive: true, force: true });
  }
}
