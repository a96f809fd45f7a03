import { closeSync, constants, fstatSync, lstatSync, openSync } from 'node:fs';
import { openFileItself } from './project-files.js';

/** Opens for reading what stands at the path itself; a link in its last place is refused. */
export function openRuntimeFileNoFollow(
  path: string,
  label: 'Artifact' | 'Asset',
  platform: NodeJS.Platform = process.platform,
): number {
  if (platform === 'win32') return openAndCompare(path, label);
  if (constants.O_NOFOLLOW > 0) return openFileItself(path);
  throw new Error(`The current platform does not support secure no-follow reads for ${label}`);
}

/** Windows has no such flag, so the path is looked at before and after and must have meant the opened file both times. */
function openAndCompare(path: string, label: string): number {
  const before = lstatSync(path, { bigint: true });
  if (!before.isFile()) throw new Error(`${label} Runtime locator is not a regular file`);
  const descriptor = openSync(path, constants.O_RDONLY);
  try {
    const opened = fstatSync(descriptor, { bigint: true });
    const after = lstatSync(path, { bigint: true });
    const isSameFile = [before, after].every(
      (status) => status.isFile() && status.dev === opened.dev && status.ino === opened.ino,
    );
    if (isSameFile) return descriptor;
    throw new Error(`${label} Runtime locator changed while opening or points to a reparse file`);
  } catch (error) {
    closeSync(descriptor);
    throw error;
  }
}
