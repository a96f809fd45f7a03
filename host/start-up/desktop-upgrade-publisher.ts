import type { ShellWindow } from '../../packages/desktop-shell/index.js';
import type { DesktopUpgradeSnapshot } from '../../shared/contracts/desktop.js';
import { pushToWindows } from '../windows/push-to-windows.js';

/** The way out that a failed start offers. */
export interface UpgradeRecovery {
  /** Where the user has worked since. */
  backupMadeAt?: string;
  /** There is no backup: a new workspace opens the projects again from their folders. */
  startsAnew?: boolean;
  restoreBackup(): Promise<void>;
  openBackupDirectory?(): Promise<void>;
}

/** How far the start has come, for the upgrade window and nobody else. */
export class DesktopUpgradePublisher {
  readonly #getUpgradeWindow: () => ShellWindow | undefined;
  #snapshot: DesktopUpgradeSnapshot = { phase: 'preparing', canRetry: false };
  recovery: UpgradeRecovery | undefined;

  constructor(dependencies: { getUpgradeWindow(): ShellWindow | undefined }) {
    this.#getUpgradeWindow = dependencies.getUpgradeWindow;
  }

  get snapshot(): DesktopUpgradeSnapshot {
    return this.#snapshot;
  }

  publishDesktopUpgradeSnapshot(snapshot: DesktopUpgradeSnapshot): void {
    this.#snapshot = snapshot;
    pushToWindows([this.#getUpgradeWindow()], 'desktop:upgrade.changed', snapshot);
  }

  async restoreBackup(): Promise<void> {
    if (!this.recovery) throw new Error('No Desktop upgrade backup is available to restore');
    try {
      await this.recovery.restoreBackup();
    } catch (error) {
      // The window gets the message alone, without what was behind it.
      console.error('[Desktop Upgrade] the backup was not restored', error);
      throw error;
    }
  }

  async openBackupDirectory(): Promise<void> {
    if (!this.recovery?.openBackupDirectory) throw new Error('No backup directory is available to open');
    await this.recovery.openBackupDirectory();
  }
}
