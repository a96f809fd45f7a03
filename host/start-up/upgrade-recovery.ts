import { statSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import type { DesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import { findLastBackup, replaceDamagedWorkspace } from '../upgrade/damaged-workspace.js';
import type { DesktopUpgradeState } from '../upgrade/desktop-upgrade-state.js';
import { restoreDesktopUpgradeBackup } from '../upgrade/restore-workspace-backup.js';
import { setWorkspaceAside } from '../upgrade/start-anew.js';
import type { DesktopHost } from './desktop-host.js';
import type { UpgradeRecovery } from './desktop-upgrade-publisher.js';

/** The ways back to the data as they were before this upgrade, if it has failed and made a backup. */
export function upgradeRecovery(
  { shell, shutdown }: Pick<DesktopHost, 'shell' | 'shutdown'>,
  layout: DesktopStorageLayout,
  state: DesktopUpgradeState,
): UpgradeRecovery | undefined {
  const { status, backupRelativePath } = state;
  // A completed upgrade also names its backup, and restoring that would undo everything done since.
  if (status !== 'failed' || backupRelativePath === undefined) return undefined;
  return {
    async restoreBackup() {
      await shutdown.drainRuntime('upgrade-restore');
      await restoreDesktopUpgradeBackup(layout, state);
      shell.application.relaunch();
      shell.application.exit(0);
    },
    openBackupDirectory: () => openFolder(shell, dirname(resolve(layout.stateRoot, backupRelativePath))),
  };
}

/** The way back from a damaged database: to its newest copy, or without one to the projects in their folders. */
export async function damagedDataRecovery(
  { shell, shutdown }: Pick<DesktopHost, 'shell' | 'shutdown'>,
  layout: DesktopStorageLayout,
): Promise<UpgradeRecovery> {
  const backup = await findLastBackup(layout);
  if (backup === undefined) {
    return {
      startsAnew: true,
      async restoreBackup() {
        await shutdown.drainRuntime('upgrade-restore');
        setWorkspaceAside(layout);
        shell.application.relaunch();
        shell.application.exit(0);
      },
    };
  }
  const path = resolve(layout.stateRoot, backup);
  return {
    backupMadeAt: statSync(path).mtime.toISOString(),
    async restoreBackup() {
      await shutdown.drainRuntime('upgrade-restore');
      await replaceDamagedWorkspace(layout, backup);
      shell.application.relaunch();
      shell.application.exit(0);
    },
    openBackupDirectory: () => openFolder(shell, dirname(path)),
  };
}

async function openFolder({ system }: DesktopHost['shell'], folder: string): Promise<void> {
  if (await system.openPath(folder)) throw new Error('Could not open the Ambrel backup directory');
}
