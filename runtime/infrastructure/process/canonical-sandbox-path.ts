import { realpathSync, statSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';

/** The path as the kernel knows it. What does not exist yet keeps its names behind the real path of the folder above. */
export function canonicalSandboxPath(path: string): string {
  const absolute = resolve(path);
  if (statSync(absolute, { throwIfNoEntry: false })) return realpathSync.native(absolute);
  const parent = dirname(absolute);
  return parent === absolute ? absolute : join(canonicalSandboxPath(parent), basename(absolute));
}
