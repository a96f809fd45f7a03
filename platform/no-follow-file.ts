import { constants } from 'node:fs';
import { type FileHandle, lstat, open } from 'node:fs/promises';

/** What tells a file from another one, and from itself after a change. */
export interface FileSnapshot {
  readonly device: bigint;
  readonly inode: bigint;
  readonly size: bigint;
  readonly modifiedNs: bigint;
  readonly changedNs: bigint;
}

export interface OpenedFile {
  readonly handle: FileHandle;
  /** Taken from the open file, not from its path. */
  readonly snapshot: FileSnapshot;
  readonly isRegularFile: boolean;
}

/** Opens for reading what really stands at the path: a link in its last place is refused, not followed. */
export function openNoFollow(path: string, platform: NodeJS.Platform = process.platform): Promise<OpenedFile> {
  switch (platform) {
    case 'darwin':
    case 'linux':
      return openWithoutLinks(path);
    case 'win32':
      return openAndCompare(path);
    default:
      return Promise.reject(new Error('Asset file Broker is unsupported on the current platform'));
  }
}

export async function takeSnapshot(handle: FileHandle): Promise<FileSnapshot> {
  return (await inspect(handle)).snapshot;
}

export function sameSnapshot(left: FileSnapshot, right: FileSnapshot): boolean {
  return (
    sameFileIdentity(left, right) &&
    left.size === right.size &&
    left.modifiedNs === right.modifiedNs &&
    left.changedNs === right.changedNs
  );
}

export function sameFileIdentity(left: FileSnapshot, right: FileSnapshot): boolean {
  return left.device === right.device && left.inode === right.inode;
}

async function openWithoutLinks(path: string): Promise<OpenedFile> {
  if (!(constants.O_NOFOLLOW > 0)) {
    throw new Error('The current platform does not support secure Asset no-follow reads');
  }
  // Without O_NONBLOCK a named pipe would keep us waiting for somebody who writes to it.
  const handle = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  return closingOnFailure(handle, () => inspect(handle));
}

/** Windows has no such flag, so the path is looked at before and after and must have meant the opened file both times. */
async function openAndCompare(path: string): Promise<OpenedFile> {
  const before = await lstat(path, { bigint: true });
  if (!before.isFile()) throw new Error('Asset is not a safe regular file');
  const handle = await open(path, constants.O_RDONLY);
  return closingOnFailure(handle, async () => {
    const opened = await inspect(handle);
    const after = await lstat(path, { bigint: true });
    const { device, inode } = opened.snapshot;
    const pathMeantTheFile = [before, after].every((status) => status.dev === device && status.ino === inode);
    if (!opened.isRegularFile || !after.isFile() || !pathMeantTheFile) {
      throw new Error('Asset path changed while opening the file');
    }
    return opened;
  });
}

async function inspect(handle: FileHandle): Promise<OpenedFile> {
  const status = await handle.stat({ bigint: true });
  return {
    handle,
    snapshot: {
      device: status.dev,
      inode: status.ino,
      size: status.size,
      modifiedNs: status.mtimeNs,
      changedNs: status.ctimeNs,
    },
    isRegularFile: status.isFile(),
  };
}

async function closingOnFailure<T>(handle: FileHandle, work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    await handle.close();
    throw error;
  }
}
