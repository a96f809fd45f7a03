import { dirname, resolve } from 'node:path';
import type { DesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import type { DesktopUpgradeState } from '../upgrade/desktop-upgrade-state.js';
import type { DesktopHost } from './desktop-host.js';
import type { UpgradeRecovery } from './desktop-upgrade-publisher.js';

/** The ways back to the data as they were before this upgrade, if it has failed and made a backup. */
export function upgradeRecovery(
  { shell }: Pick<DesktopHost, 'shell'>,
  { stateRoot }: DesktopStorageLayout,
  { status, backupRelativePath }: DesktopUpgradeState,
): UpgradeRecovery | undefined {
  // A completed upgrade also names its backup, and restoring that would undo everything done since.
  if (status !== 'failed' || backupRelativePath === undefined) return undefined;
  return {
    async openBackupDirectory() {
      const folder = dirname(resolve(stateRoot, backupRelativePath));
      if (await shell.system.openPath(folder)) throw new Error('Could not open the Ambrel backup directory');
    },
  };
}
