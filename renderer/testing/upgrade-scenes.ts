/*
 * Provides desktops for the upgrade window, one for each way a start on existing data can go.
 * Every scene answers two requests, the state of the upgrade and the state of the app update, with
 * fixed snapshots.
 */
import type { AppUpdateSnapshot, DesktopUpgradeSnapshot } from '../../shared/contracts/desktop.js';
import { FakeAmbrelDesktop } from './fake-ambrel-desktop.js';

// A start on existing data, and what can become of it: `window=upgrade&scene=…`.

function start(upgrade: Partial<DesktopUpgradeSnapshot>, update: Partial<AppUpdateSnapshot> = {}) {
  return () => {
    const desktop = new FakeAmbrelDesktop();
    // Scenes state only what differs from a failure that can be retried. `backing-up` overrides
    // both defaults, the phase and `canRetry`.
    desktop.answer('getDesktopUpgradeSnapshot', async () => ({ phase: 'failed', canRetry: true, ...upgrade }));
    desktop.answer('getAppUpdateSnapshot', async () => ({ state: 'disabled', currentVersion: '1.3.0', ...update }));
    return desktop;
  };
}

/**
 * Shared by three scenes that differ only in the app update: disabled, downloading, or failed with
 * a download address.
 */
const tooNew = { failureCode: 'data_too_new', canRetry: false } as const;

export const upgradeScenes = {
  'backing-up': start({ phase: 'backing_up', canRetry: false }),
  'backup-failed': start({ failureCode: 'backup_failed' }),
  'data-too-old': start({ failureCode: 'data_too_old' }),
  'data-too-new': start(tooNew),
  'update-preparing': start(tooNew, { state: 'downloading', availableVersion: '2.4.0' }),
  'update-by-hand': start(tooNew, { state: 'error', downloadUrl: 'https://example.com' }),
  'data-refused': start({
    failureCode: 'migration_failed',
    failureReason: 'Workspace V5 source contains invalid JSON: vevavi_nodes.data_json',
    canRestoreBackup: true,
    canOpenBackupDirectory: true,
  }),
  'runtime-failed': start({
    failureCode: 'runtime_start_failed',
    canRestoreBackup: true,
    canOpenBackupDirectory: true,
  }),
};
