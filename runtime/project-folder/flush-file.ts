import { accessSync, constants, fsyncSync, openSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { withOpenFile } from './identify-file.js';

/** Answers whether what the file holds survives a power cut from now on. */
export async function flushFile(path: string): Promise<boolean> {
  const flag = flagToFlush(path);
  if (!flag) return false;
  const file = await open(path, flag);
  await file.sync().finally(() => file.close());
  return true;
}

export function flushFileNow(path: string): void {
  const flag = flagToFlush(path);
  if (flag) withOpenFile(openSync(path, flag), fsyncSync);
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
