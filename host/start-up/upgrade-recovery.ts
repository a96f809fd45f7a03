import { dirname, resolve } from 'node:path';
import type { DesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import type { DesktopUpgradeState } from '../upgrade/desktop-upgrade-state.js';
import { restoreDesktopUpgradeBackup } from '../upgrade/restore-workspace-backup.js';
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
    async openBackupDirectory() {
      const folder = dirname(resolve(layout.stateRoot, backupRelativePath));
      if (await shell.system.openPath(folder)) throw new Error('Could not open the Ambrel backup directory');
    },
  };
}
