import { closeSync, constants, fstatSync, lstatSync, openSync, readlinkSync, realpathSync } from 'node:fs';
import { join } from 'node:path';

/** Windows lacks both flags. Without O_NONBLOCK a named pipe would keep us waiting for somebody who writes to it. */
const readingWithoutLinks = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/** A link in the last place of the path is refused. */
export const openWithoutLink = (path: string): number => openSync(path, readingWithoutLinks);

/**
 * The folder of open files. On Linux the system tells here where each really is, and reaches files through a folder
 * that is open. Other systems have no such place; there, paths are looked at again right before and after their use.
 */
const openFiles = process.platform === 'linux' ? '/proc/self/fd' : undefined;

/**
 * Opens for reading what stands at a real path, which may be a folder. A command that runs beside us could put a link in
 * the place of a folder after the path was checked; what was reached through one is closed again.
 */
export function openInPlace(realPath: string): number {
  const descriptor = openWithoutLink(realPath);
  try {
    if (isInPlace(descriptor, realPath)) return descriptor;
    throw new Error('Project path changed while it was being opened');
  } catch (error) {
    closeSync(descriptor);
    throw error;
  }
}

/**
 * Works in the folder at a real path. `at` gives the path of a name in it, which on Linux still leads there when the
 * folder's own path has been made to lead elsewhere.
 */
export async function inFolder<T>(
  realPath: string,
  work: (at: (name: string) => string) => T | Promise<T>,
): Promise<T> {
  if (openFiles === undefined) return work((name) => join(realPath, name));
  const descriptor = openInPlace(realPath);
  const folder = `${openFiles}/${descriptor}`;
  try {
    return await work((name) => `${folder}/${name}`);
  } catch (error) {
    // Nobody could do anything with a message about an open file of ours.
    if (error instanceof Error) error.message = error.message.replaceAll(folder, realPath);
    throw error;
  } finally {
    closeSync(descriptor);
  }
}

function isInPlace(descriptor: number, realPath: string): boolean {
  if (openFiles !== undefined) {
    const location = readlinkSync(`${openFiles}/${descriptor}`);
    // Another program may have saved a new version of the file meanwhile.
    return location === realPath || location === `${realPath} (deleted)`;
  }
  const opened = fstatSync(descriptor, { bigint: true });
  const named = lstatSync(realPath, { bigint: true });
  return realpathSync.native(realPath) === realPath && named.dev === opened.dev && named.ino === opened.ino;
}
