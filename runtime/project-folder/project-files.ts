import {
  accessSync,
  closeSync,
  constants,
  copyFileSync,
  fstatSync,
  openSync,
  readFileSync,
  writeFileSync,
} from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import {
  openFolder,
  openInPlace,
  openWithoutLink,
  pathToOpened,
  requireInPlace,
} from '../../platform/open-in-place.js';

/** The real paths of project folders, by those under which they are known. */
const projectRoots = new Map<string, string>();

/** Links at and above the folder of a project are the user's choice. Below it none is followed from now on. */
export function noteProjectRoot(projectRoot: string, realPath: string): void {
  projectRoots.set(projectRoot, realPath);
  projectRoots.set(realPath, realPath);
}

/**
 * Where a file of a project really lies. A command may put a link into the place of anything there at any moment, also between
 * two of our looks. Nothing for files elsewhere.
 */
function placeInProject(path: string): string | undefined {
  const { realRoot, inside } = locate(path) ?? {};
  return realRoot === undefined ? undefined : `${realRoot}${inside}`;
}

function locate(path: string): { realRoot: string; inside: string } | undefined {
  for (let root = path; ; root = dirname(root)) {
    const realRoot = projectRoots.get(root);
    if (realRoot !== undefined) return { realRoot, inside: path.slice(root.length) };
    if (root === dirname(root)) return undefined;
  }
}

/** A named pipe would otherwise keep us waiting for somebody who writes to it. Windows lacks the flag. */
const reading = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

/** Opens a file for reading. Whoever asks for more than one thing of it asks the open file, which nobody can exchange. */
export function openFile(path: string): number {
  const place = placeInProject(path);
  return place === undefined ? openSync(path, reading) : openInPlace(place);
}

/** Opens a file for reading. Outside of projects, too, a link in its place is refused. */
export function openFileItself(path: string): number {
  const place = placeInProject(path);
  return place === undefined ? openWithoutLink(path) : openInPlace(place);
}

/** Does the same for reading on other threads. */
export async function openFileAside(path: string): Promise<FileHandle> {
  const place = placeInProject(path);
  const descriptor = openFileItself(path);
  try {
    const file = await open(pathToOpened(descriptor, path), reading);
    if (process.platform !== 'linux' && place !== undefined) requireInPlace(file.fd, place);
    return file;
  } finally {
    closeSync(descriptor);
  }
}

export async function readFileAside(path: string): Promise<Buffer> {
  const file = await openFileAside(path);
  try {
    return await file.readFile();
  } finally {
    await file.close();
  }
}

export function readFile(path: string): Buffer {
  const descriptor = openFile(path);
  try {
    return readFileSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
}

/** A file that is to be copied by its path. */
export interface OpenSource {
  descriptor: number;
  path: string;
  /** Call it after the copy: where no path leads to an open file, something else may have been copied. */
  confirm(): void;
  close(): void;
}

export function openSource(path: string): OpenSource {
  const descriptor = openFile(path);
  // The copy opens it once more, and would wait for whoever writes into a pipe.
  if (!fstatSync(descriptor).isFile()) {
    closeSync(descriptor);
    throw new Error(`Only files can be copied, and "${basename(path)}" is none`);
  }
  return {
    descriptor,
    path: pathToOpened(descriptor, path),
    confirm() {
      const place = process.platform === 'linux' ? undefined : placeInProject(path);
      if (place !== undefined) requireInPlace(descriptor, place);
    },
    close: () => closeSync(descriptor),
  };
}

/** Copies a small file, which need not survive a power cut. */
export function copyFile(source: string, target: string): void {
  const opened = openSource(source);
  try {
    copyFileSync(opened.path, target, constants.COPYFILE_FICLONE);
    opened.confirm();
  } finally {
    opened.close();
  }
}

/** Lets `work` make or replace the file, under a path that leads into no other folder than the one of the project. */
export function inPlaceOf<T>(path: string, work: (path: string) => T): T {
  const place = locate(dirname(path));
  if (!place || isClosedToCommands(place.inside)) return writingInto(dirname(path), () => work(path));
  const { at, close, explain } = openFolder(`${place.realRoot}${place.inside}`);
  try {
    return writingInto(dirname(path), () => work(at(basename(path))));
  } catch (error) {
    throw explain(error);
  } finally {
    close();
  }
}

/** The system says "open" of a file that may not be read as of one that may not be written, and users are to hear which. */
function writingInto<T>(folder: string, work: () => T): T {
  try {
    return work();
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (error instanceof Error && (code === 'EACCES' || code === 'EPERM') && !mayWriteInto(folder)) {
      error.message = error.message.replace(/, (?:open|copyfile) /, ', write ');
    }
    throw error;
  }
}

function mayWriteInto(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

const isClosedToCommands = (inside: string) => /^[\\/]\.ambrel(?:[\\/]|$)/.test(inside);

/** Writes a new file that survives a power cut. */
export const writeNewFile = (path: string, content: string | Uint8Array): void =>
  inPlaceOf(path, (place) => writeFileSync(place, content, { flag: 'wx', flush: true }));
