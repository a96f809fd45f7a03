import { closeSync, constants, fstatSync, lstatSync, openSync, readlinkSync, realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';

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
    requireInPlace(descriptor, realPath);
    return descriptor;
  } catch (error) {
    closeSync(descriptor);
    throw error;
  }
}

/** Names a place without reading it, so that nobody needs the right to that. Linux only. */
const placeAlone = 0o10000000;

/** Holds on to what stands at a real path, whatever it is, on Linux. Fails when a link stands there or on the way. */
export function holdPlace(realPath: string): number {
  const descriptor = openSync(realPath, placeAlone | constants.O_NOFOLLOW);
  try {
    if (fstatSync(descriptor).isSymbolicLink()) throw new Error('Project path changed while it was being opened');
    requireInPlace(descriptor, realPath);
    return descriptor;
  } catch (error) {
    closeSync(descriptor);
    throw error;
  }
}

/** Fails when something else stands at the real path than what was opened there. */
export function requireInPlace(descriptor: number, realPath: string): void {
  if (!isInPlace(descriptor, realPath)) throw new Error('Project path changed while it was being opened');
}

/** A path to what is open, on Linux wherever its own path leads by now. */
export const pathToOpened = (descriptor: number, path: string): string =>
  openFiles === undefined ? path : `${openFiles}/${descriptor}`;

/** The folder itself, for a path that leads through an open one. */
export const folderOf = (path: string): string => {
  const folder = dirname(path);
  return openFiles !== undefined && dirname(folder) === openFiles ? readlinkSync(folder) : folder;
};

/** A folder that is open, so that whatever is done in it happens there. */
export interface OpenFolder {
  /** The path of a name in it, which on Linux still leads there when the folder's own path has been made to lead elsewhere. */
  at(name: string): string;
  close(): void;
  /** Gives an error the path that its reader knows: nobody could do anything with that of an open file. */
  explain(error: unknown): unknown;
}

export function openFolder(realPath: string): OpenFolder {
  if (openFiles === undefined)
    return { at: (name) => join(realPath, name), close: () => {}, explain: (error) => error };
  const descriptor = openInPlace(realPath);
  const folder = pathToOpened(descriptor, realPath);
  return {
    at: (name) => `${folder}/${name}`,
    close: () => closeSync(descriptor),
    explain(error) {
      if (error instanceof Error) error.message = error.message.replaceAll(folder, realPath);
      return error;
    },
  };
}

/** Works in the folder at a real path. `at` gives the path of a name in it. */
export async function inFolder<T>(
  realPath: string,
  work: (at: (name: string) => string) => T | Promise<T>,
): Promise<T> {
  const { at, close, explain } = openFolder(realPath);
  try {
    return await work(at);
  } catch (error) {
    throw explain(error);
  } finally {
    close();
  }
}

function isInPlace(descriptor: number, realPath: string): boolean {
  if (openFiles !== undefined) {
    const location = readlinkSync(`${openFiles}/${descriptor}`);
    // Another program may have saved a new version of the file meanwhile.
    return [realPath, `${realPath} (deleted)`].some((path) => path === location || isSpelledAlike(path, location));
  }
  const opened = fstatSync(descriptor, { bigint: true });
  const named = lstatSync(realPath, { bigint: true });
  return realpathSync.native(realPath) === realPath && named.dev === opened.dev && named.ino === opened.ino;
}

/** Some drives find a file by other letters than its own, and tell these. */
const isSpelledAlike = (left: string, right: string) =>
  left.normalize().toLowerCase() === right.normalize().toLowerCase();
