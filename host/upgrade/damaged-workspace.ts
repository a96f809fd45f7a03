import { copyFileSync, existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { hasWorkspaceData } from '../../platform/workspace-database.js';
import type { DesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import { validBackupRelativePath } from './backup-locator.js';
import { forgetState, readState } from './desktop-upgrade-state.js';
import { databaseFiles, replaceWorkspace } from './restore-workspace-backup.js';
import { forgetLostWorkspace, noteLostWorkspace } from './start-anew.js';
import { runInUpgradeThread } from './upgrade-thread.js';
import { backupRoot, verifyRecordedBackup } from './workspace-backup.js';

/**
 * Reads all of it, which takes a while: for when something has failed already. A database that cannot be opened may be
 * sound, as when it belongs to another user, and no backup may take its place.
 */
export async function isWorkspaceDamaged(layout: DesktopStorageLayout): Promise<boolean> {
  const { databasePath } = layout;
  if (!existsSync(databasePath)) return false;
  return runInUpgradeThread('verifyDatabase', databasePath).then(
    () => isWorkspaceEmptied(layout),
    ({ code }: NodeJS.ErrnoException) => /^SQLITE_(?:CORRUPT|NOTADB)/.test(code ?? ''),
  );
}

/** Whether a database without tables stands where one with the user's projects was. */
export function isWorkspaceEmptied(layout: DesktopStorageLayout): boolean {
  const isEmpty = existsSync(layout.databasePath) && !hasWorkspaceData(layout.databasePath);
  return isEmpty && readState(layout)?.status === 'completed';
}

/** The newest backup that is whole. */
export async function findLastBackup(layout: DesktopStorageLayout): Promise<string | undefined> {
  const root = backupRoot(layout);
  const names = existsSync(root) ? readdirSync(root) : [];
  const ages = new Map(names.map((name) => [`backups/${name}`, statSync(join(root, name)).mtimeMs]));
  const locators = [...ages.keys()].filter(validBackupRelativePath);
  for (const locator of locators.sort((left, right) => ages.get(right)! - ages.get(left)!)) {
    const isWhole = await verifyRecordedBackup(layout, locator).then(
      () => true,
      () => false,
    );
    if (isWhole) return locator;
  }
  return undefined;
}

/** The damaged database stays beside the new one: somebody may still save what the backup lacks. Gives its folder. */
export async function replaceDamagedWorkspace(
  layout: DesktopStorageLayout,
  backup: string,
  now: () => Date = () => new Date(),
): Promise<string> {
  const kept = join(layout.stateRoot, 'damaged', now().toISOString().replace(/[:.]/g, '-'));
  try {
    mkdirSync(kept, { recursive: true });
    for (const ending of databaseFiles) {
      const file = layout.databasePath + ending;
      if (existsSync(file)) copyFileSync(file, join(kept, basename(file)));
    }
    // The start that met the damage has noted a plan for these data, and would refuse the older ones of the backup.
    forgetState(layout);
    // What was done since the backup lies in the folders of the projects and in the damaged database.
    noteLostWorkspace(layout);
    await replaceWorkspace(layout, backup);
    return kept;
  } catch (error) {
    // On a full disk, each attempt would leave less room for the next.
    if (existsSync(layout.databasePath)) {
      forgetLostWorkspace(layout);
      rmSync(kept, { recursive: true, force: true });
    }
    throw error;
  }
}
