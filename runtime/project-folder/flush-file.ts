import { accessSync, closeSync, constants, fsync, fsyncSync, openSync } from 'node:fs';
import { promisify } from 'node:util';
import { forEachAtOnce } from '../../platform/for-each-at-once.js';
import { withOpenFile } from './identify-file.js';

const flush = promisify(fsync);

/**
 * Answers whether what the file holds survives a power cut from now on. Only the flush itself leaves this thread, because
 * to wait for another takes longer than opening a file.
 */
export async function flushFile(path: string): Promise<boolean> {
  const flag = flagToFlush(path);
  if (!flag) return false;
  const file = openSync(path, flag);
  try {
    await flush(file);
  } finally {
    closeSync(file);
  }
  return true;
}

export function flushFileNow(path: string): void {
  const flag = flagToFlush(path);
  if (flag) withOpenFile(openSync(path, flag), fsyncSync);
}

/** While flushes are quicker, they are made on this thread: to wait for another takes longer. */
const quickFlushMs = 0.25;

/** Flushes files that were written one after the other. The first flush often leaves little to do for the rest. */
export async function flushTogether(files: readonly number[]): Promise<void> {
  const last = files.at(-1);
  if (last !== undefined) await flush(last);
  let isQuick = true;
  await forEachAtOnce(files.slice(0, -1), async (file) => {
    if (!isQuick) return await flush(file);
    const start = performance.now();
    fsyncSync(file);
    isQuick = performance.now() - start < quickFlushMs;
  });
}

/** A copy is write-protected when its source was. Windows lets only those flush a file who may write it. */
function flagToFlush(path: string): 'r' | 'r+' | undefined {
  if (process.platform !== 'win32') return 'r';
  try {
    accessSync(path, constants.W_OK);
    return 'r+';
  } catch {
    return undefined;
  }
}
