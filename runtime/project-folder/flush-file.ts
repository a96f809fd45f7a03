import { open } from 'node:fs/promises';

/** What the file holds survives a power cut from now on. */
export async function flushFile(path: string): Promise<void> {
  const file = await open(path, 'r+');
  await file.sync().finally(() => file.close());
}
