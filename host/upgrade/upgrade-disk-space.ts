import { existsSync, statfsSync, statSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import type { DesktopStorageLayout } from '../data-root/desktop-storage-layout.js';

/** The upgrade of the workspace database needs room for its backup and for as much again while it works. */
export function workspaceUpgradeRequiredBytes(layout: DesktopStorageLayout): number {
  return existsSync(layout.databasePath) ? 2 * Math.max(4_096, workspaceDatabaseBytes(layout)) : 0;
}

/** The size of the database, with what still stands in its log. */
export function workspaceDatabaseBytes({ databasePath }: DesktopStorageLayout): number {
  const size = (path: string) => statSync(path, { throwIfNoEntry: false })?.size ?? 0;
  return size(databasePath) + size(`${databasePath}-wal`);
}

/** What this user may still write on the volume that the path is on, or will be on. */
export function filesystemFreeBytes(path: string): number {
  let folder = resolve(path);
  while (!existsSync(folder) && dirname(folder) !== folder) folder = dirname(folder);
  const { bavail, bsize } = statfsSync(folder);
  return Math.min(bavail * bsize, Number.MAX_SAFE_INTEGER);
}
