import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { renameSync } from '../../platform/rename.js';
import { hasWorkspaceData } from '../../platform/workspace-database.js';
import type { DesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import { noteProjectFolders } from './start-anew.js';
import { filesystemFreeBytes, workspaceDatabaseBytes } from './upgrade-disk-space.js';
import { runInUpgradeThread } from './upgrade-thread.js';
import { backupRoot, backupStagingPrefix } from './workspace-backup.js';

const dayMs = 24 * 3_600_000;
const quietMs = 60_000;
const keptCopies = 3;
/** Copies must not be what fills the disk. */
const leastFreeShare = 4;

const dailyName = /^workspace-daily-[\dTZ-]+\.sqlite$/;

/**
 * Copies the database once a day, while nobody changes it, so that a damaged one costs a day at most, and notes each minute
 * where the projects are. Gives the function that ends it.
 */
export function keepDailyCopies(layout: DesktopStorageLayout): () => void {
  let isCopying = false;
  const copy = async () => {
    if (isCopying) return;
    isCopying = true;
    try {
      noteProjectFolders(layout);
      await copyWorkspaceDaily(layout);
    } catch (error) {
      // Of a damaged database there is no copy, and the earlier ones stay.
      console.error('[Desktop Upgrade] the daily copy of the database was not made', error);
    } finally {
      isCopying = false;
    }
  };
  const timer = setInterval(() => void copy(), quietMs);
  timer.unref();
  return () => clearInterval(timer);
}

/** Answers whether a copy was due and has been made. */
export async function copyWorkspaceDaily(layout: DesktopStorageLayout, now = Date.now()): Promise<boolean> {
  const root = backupRoot(layout);
  const copies = (existsSync(root) ? readdirSync(root) : []).filter((name) => dailyName.test(name)).sort();
  const newest = copies.at(-1);
  const isDue = newest === undefined || now - statSync(join(root, newest)).mtimeMs >= dayMs;
  if (!isDue || now - lastWrite(layout) < quietMs || !hasWorkspaceData(layout.databasePath)) return false;
  if (filesystemFreeBytes(layout.stateRoot) < leastFreeShare * workspaceDatabaseBytes(layout)) return false;

  const staging = join(root, `${backupStagingPrefix}${randomUUID()}`);
  mkdirSync(staging, { recursive: true });
  try {
    const copy = join(staging, 'workspace.sqlite');
    await runInUpgradeThread('copyWorkspaceDatabase', layout.databasePath, copy);
    renameSync(copy, join(root, `workspace-daily-${new Date(now).toISOString().replace(/[:.]/g, '-')}.sqlite`));
  } finally {
    rmSync(staging, { recursive: true, force: true });
  }
  for (const name of copies.slice(0, -(keptCopies - 1))) rmSync(join(root, name), { force: true });
  return true;
}

function lastWrite({ databasePath }: DesktopStorageLayout): number {
  const times = [databasePath, `${databasePath}-wal`].map(
    (path) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0,
  );
  return Math.max(...times);
}
