import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { renameSync } from '../../platform/rename.js';
import type { DesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import { DesktopUpgradeError } from './desktop-upgrade-error.js';
import { type DesktopUpgradeState, writeState } from './desktop-upgrade-state.js';
import { runInUpgradeThread } from './upgrade-thread.js';
import { backupRoot, backupStagingPrefix, verifyRecordedBackup } from './workspace-backup.js';

const restorePrefix = '.workspace-restore-';

/** The log belongs to the database that goes, and must not be applied to the one that comes. */
export const databaseFiles = ['', '-wal', '-shm'];

export type RestoreStep = 'live_moved' | 'staging_promoted';

/**
 * Puts the database back as it was before a failed upgrade. The runtime must have ended. The upgrade stays failed: the next
 * start tries it again.
 */
export async function restoreDesktopUpgradeBackup(
  layout: DesktopStorageLayout,
  state: DesktopUpgradeState,
  { onStep }: { onStep?(step: RestoreStep): void } = {},
): Promise<DesktopUpgradeState> {
  if (state.status !== 'failed') throw new Error('Only failed Desktop upgrades can restore a backup');
  const { backupRelativePath } = state;
  if (backupRelativePath === undefined) throw new Error('Desktop upgrade has no verified backup to restore');
  await verifyRecordedBackup(layout, backupRelativePath).catch((cause) => {
    throw new DesktopUpgradeError('migration_failed', 'Desktop upgrade backup verification failed before restore', {
      cause,
    });
  });

  await replaceWorkspace(layout, backupRelativePath, onStep);
  const completedAt = new Date().toISOString();
  return writeState(layout, { ...state, lastRestore: { status: 'completed', backupRelativePath, completedAt } });
}

/** Puts a copy of a verified backup in the place of the database, which goes. A failure leaves everything as it was. */
export async function replaceWorkspace(
  layout: DesktopStorageLayout,
  backupRelativePath: string,
  onStep?: (step: RestoreStep) => void,
): Promise<void> {
  const work = join(backupRoot(layout), `${restorePrefix}${randomUUID()}`);
  mkdirSync(work);
  try {
    const copy = join(work, 'workspace.sqlite.staging');
    await runInUpgradeThread('copyWorkspaceDatabase', resolve(layout.stateRoot, backupRelativePath), copy);
    for (const ending of databaseFiles) move(layout.databasePath + ending, setAside(work, ending));
    onStep?.('live_moved');
    renameSync(copy, layout.databasePath);
    onStep?.('staging_promoted');
  } catch (cause) {
    bringBack(layout, work);
    throw new DesktopUpgradeError('migration_failed', 'Unable to restore local data from the Desktop upgrade backup', {
      cause,
    });
  } finally {
    removeUnlessNeeded(layout, work);
  }
}

/** Where neither database could be put in place, as while another program holds them, the next start tries again. */
function removeUnlessNeeded({ databasePath }: DesktopStorageLayout, work: string): void {
  if (existsSync(databasePath) || !existsSync(setAside(work, ''))) rmSync(work, { recursive: true, force: true });
}

/**
 * Ends what a killed backup or restore has begun. Call it before anybody looks for the database: without one, a new and
 * empty workspace would take its place.
 */
export function recoverInterruptedRestore(layout: DesktopStorageLayout): void {
  const root = backupRoot(layout);
  if (!existsSync(root)) return;
  for (const name of readdirSync(root)) {
    const folder = join(root, name);
    if (name.startsWith(restorePrefix)) bringBack(layout, folder);
    else if (!name.startsWith(backupStagingPrefix)) continue;
    removeUnlessNeeded(layout, folder);
  }
}

const setAside = (work: string, ending: string) => join(work, `workspace.sqlite.rollback${ending}`);

/** The database itself goes first and comes back last, so that where it is missing, the rest is not complete either. */
function bringBack({ databasePath }: DesktopStorageLayout, work: string): void {
  if (existsSync(databasePath)) return;
  for (const ending of databaseFiles.toReversed()) move(setAside(work, ending), databasePath + ending);
}

function move(from: string, to: string): void {
  if (existsSync(from)) renameSync(from, to);
}
