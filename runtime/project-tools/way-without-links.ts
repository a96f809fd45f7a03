import { lstatSync, type Stats } from 'node:fs';
import { join, relative, sep } from 'node:path';

/** What keeps a path from being used. `cause` says why an entry could not be looked at. */
export type Obstacle = { kind: 'missing'; cause?: unknown } | { kind: 'link' } | { kind: 'file instead of folder' };

/** Looks at every entry from below the root down to the path, and follows none. */
export function findObstacle(root: string, path: string): Obstacle | undefined {
  const inside = relative(root, path);
  if (!inside) return undefined;
  let entry = root;
  let status: Stats | undefined;
  for (const name of inside.split(sep)) {
    if (status && !status.isDirectory()) return { kind: 'file instead of folder' };
    entry = join(entry, name);
    try {
      status = lstatSync(entry);
    } catch (cause) {
      return { kind: 'missing', cause };
    }
    if (status.isSymbolicLink()) return { kind: 'link' };
  }
  return undefined;
}
