import { realpathSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';

/** The real path. Where only a beginning of it exists, the rest is kept as it is. */
export function canonicalPath(path: string): string {
  const absolute = resolve(path);
  try {
    return realpathSync.native(absolute);
  } catch {
    const parent = dirname(absolute);
    return parent === absolute ? absolute : join(canonicalPath(parent), absolute.slice(parent.length));
  }
}
