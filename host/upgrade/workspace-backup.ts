import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { renameSync } from '../../platform/rename.js';
import { hasWorkspaceData, keptDatabaseFolders, readWorkspaceDatabase } from '../../platform/workspace-database.js';
import type { DesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import { normalizeBackupRelativePath } from './backup-locator.js';
import { DesktopUpgradeError } from './desktop-upgrade-error.js';
import type { DesktopUpgradeState } from './desktop-upgrade-state.js';
import { runInUpgradeThread } from './upgrade-thread.js';

export const backupRoot = ({ stateRoot }: Pick<DesktopStorageLayout, 'stateRoot'>) =>
  join(stateRoot, keptDatabaseFolders.backups);

type BackedUpPlan = Pick<DesktopUpgradeState, 'sourceVersions' | 'targetVersions' | 'planHash' | 'startedAt'>;

/** Every attempt of a plan has the same, so that its backup is made once. */
export function desktopBackupIdentity({ sourceVersions, targetVersions, planHash, startedAt }: BackedUpPlan): string {
  return [
    `w${sourceVersions.workspaceSchema}-to-w${targetVersions.workspaceSchema}`,
    `s${sourceVersions.storageLayout}-to-s${targetVersions.storageLayout}`,
    planHash,
    startedAt.replace(/[^A-Za-z0-9._-]/g, '').slice(0, 32),
  ].join('-');
}

/** Gives the locator of a verified backup, or nothing when there are no data. */
export async function ensurePreUpgradeBackup(
  layout: DesktopStorageLayout,
  plan: BackedUpPlan,
): Promise<string | undefined> {
  if (!hasWorkspaceData(layout.databasePath)) return undefined;
  const root = backupRoot(layout);
  const name = `workspace-before-${desktopBackupIdentity(plan)}.sqlite`;
  const path = join(root, name);
  const locator = `backups/${name}`;
  // An earlier attempt has made it, and the database may have changed since.
  if (existsSync(path)) return verifyRecordedBackup(layout, locator);

  // The long name comes last: SQLite takes only short paths on Windows.
  const staging = join(root, `${backupStagingPrefix}${randomUUID()}`);
  mkdirSync(staging, { recursive: true });
  try {
    const copy = join(staging, 'workspace.sqlite');
    await runInUpgradeThread('copyWorkspaceDatabase', layout.databasePath, copy);
    renameSync(copy, path);
    removeOldBackups(root);
    return locator;
  } catch (cause) {
    throw new DesktopUpgradeError('backup_failed', 'Unable to create verified Desktop upgrade backup', { cause });
  } finally {
    rmSync(staging, { recursive: true, force: true });
  }
}

const keptBackups = 2;

/** Each holds the whole database, and nobody goes back further than to the release before the last one. */
function removeOldBackups(root: string): void {
  const backups = readdirSync(root)
    .filter((name) => /^workspace-before-.*\.sqlite$/.test(name))
    .map((name) => ({ path: join(root, name), madeAt: statSync(join(root, name)).mtimeMs }));
  backups.sort((left, right) => right.madeAt - left.madeAt);
  for (const { path } of backups.slice(keptBackups)) rmSync(path, { force: true });
}

/** Nothing is missing of a plan that has no backup. */
export function isBackupThere(
  { stateRoot }: DesktopStorageLayout,
  { backupRelativePath }: Pick<DesktopUpgradeState, 'backupRelativePath'>,
): boolean {
  return backupRelativePath === undefined || existsSync(resolve(stateRoot, backupRelativePath));
}

/** Whether no step of the upgrade with this id stands in the database. */
export function isUntouchedBy(runId: string, { databasePath }: DesktopStorageLayout): boolean {
  if (!hasWorkspaceData(databasePath)) return false;
  return readWorkspaceDatabase(databasePath, (database) => {
    // The journals of early releases have no such column.
    const hasRuns = database
      .prepare("SELECT 1 FROM pragma_table_info('migration_journal') WHERE name = 'run_id'")
      .get();
    return !hasRuns || !database.prepare('SELECT 1 FROM migration_journal WHERE run_id = ?').get(runId);
  });
}

export const backupStagingPrefix = '.workspace-backup-';

/** Gives the locator as it is written today. */
export async function verifyRecordedBackup(layout: DesktopStorageLayout, recorded: unknown): Promise<string> {
  const locator = normalizeBackupRelativePath(recorded);
  if (locator === undefined) throw new Error('Desktop upgrade backup path invalid');
  const path = resolve(layout.stateRoot, locator);
  if (dirname(path) !== backupRoot(layout)) throw new Error('Desktop upgrade backup path outside the backup root');
  await runInUpgradeThread('verifyDatabase', path);
  // An empty file is a sound database, too.
  if (!hasWorkspaceData(path)) throw new Error('Desktop upgrade backup is empty');
  return locator;
}
