import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { chmod, mkdir, readdir, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { basename, join, parse } from 'node:path';
import { blankMediaNotes } from '../../platform/blank-media-notes.js';
import { lookInto } from '../../platform/byte-source.js';
import { copyPictureForOthers } from '../../platform/copy-for-others.js';
import { rename } from '../../platform/rename.js';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { formatOfBytes } from '../../shared/files/media-formats.js';
import { copyContentAside } from '../project-folder/copy-content.js';
import { readFileAside } from '../project-folder/project-files.js';

/** Nobody uploads for so long. */
const mostUnusedMs = 24 * 60 * 60_000;

/**
 * Makes a copy in the folder for whoever gets the file: with all that people see and hear of it, and without what cameras and
 * programs note beside that. As long as the file is the same, so is the path of its copy. Other files are sent as they are.
 */
export async function copyToSend(path: string, folder: string): Promise<string> {
  const header = lookInto(path, ({ read }) => read(0, 12));
  const isPicture = formatOfBytes('image', header) !== undefined;
  const isMedium = isPicture || formatOfBytes('video', header) || formatOfBytes('audio', header);
  if (!isMedium) return path;

  await mkdir(folder, { recursive: true });
  await removeUnused(folder);
  const { dev, ino, size, ctimeNs } = await stat(path, { bigint: true });
  const place = join(folder, sha256Hex([dev, ino, size, ctimeNs].join()).slice(0, 32));
  const unfinished = join(folder, randomUUID());
  try {
    if (!existsSync(place)) {
      await mkdir(unfinished);
      await (isPicture ? copyPicture : copyMedium)(path, unfinished);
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

async function copyPicture(path: string, folder: string): Promise<void> {
  const { base, name } = parse(path);
  const copy = await copyPictureForOthers(await readFileAside(path), { name: base, purpose: 'work' });
  await writeFile(join(folder, name + copy!.extension), copy!.bytes);
}

async function copyMedium(path: string, folder: string): Promise<void> {
  const copy = join(folder, basename(path));
  await copyContentAside(path, copy);
  await chmod(copy, 0o600);
  blankMediaNotes(copy);
}

async function removeUnused(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    const path = join(folder, name);
    const status = await stat(path).catch(() => undefined);
    if (status && Date.now() - status.mtimeMs > mostUnusedMs) await rm(path, { recursive: true, force: true });
  }
}
