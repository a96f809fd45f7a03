import type { Stats } from 'node:fs';
import { lstat } from 'node:fs/promises';

/** What stands at the path itself; nothing when it is missing, a link, or of the other kind. */
export async function regularEntry(path: string, kind: 'file' | 'folder'): Promise<Stats | undefined> {
  const status = await lstat(path).catch(() => undefined);
  const isExpected = kind === 'file' ? status?.isFile() : status?.isDirectory();
  return isExpected ? status : undefined;
}
