import { existsSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { presentAgentError } from '../../shared/failures/present-agent-error.js';
import { type DesktopStorageLayout, resolveDesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import { RuntimeUpgradeFailedError } from '../runtime-link/runtime-handshake.js';
import { SelfCheckError } from '../self-check/self-check-error.js';
import { isWorkspaceDamaged } from '../upgrade/damaged-workspace.js';
import { DesktopUpgradeError } from '../upgrade/desktop-upgrade-error.js';
import { desktopHostCopy, desktopUpgradeFailureCopy } from '../windows/desktop-host-copy.js';
import type { DesktopHost } from './desktop-host.js';
import { damagedDataRecovery } from './upgrade-recovery.js';

const unattendedBoxMs = 10_000;

/** Tells the user why the application did not start: in the upgrade window when there is one, else in an error box. */
export async function handleStartupFailure(host: DesktopHost, reason: unknown): Promise<void> {
  const { shell, windows, upgrade, updater, shutdown } = host;
  if (shutdown.quitting) return; // the user has left, and with that all that was under way has failed
  console.error('[Desktop Upgrade] startup failed', reason);
  const { applicationDataRoot, scratchRoot } = host.paths;
  const layout = resolveDesktopStorageLayout(applicationDataRoot, scratchRoot);
  const isSelfCheck = reason instanceof SelfCheckError;
  const error = await explainFailure(classify(reason), layout);
  const isDamaged = error.code === 'data_unavailable' && (await isWorkspaceDamaged(layout));
  if (isDamaged) upgrade.recovery ??= await damagedDataRecovery(host, layout);
  // An error box could offer no way out. Before there are data, there is nothing to go back to either.
  if (existsSync(layout.databasePath) && !isSelfCheck) {
    await windows
      .createUpgradeWindow()
      .catch((failure) => console.error('[Desktop Upgrade] no window opened', failure));
    if (shutdown.quitting) return; // the browser is gone, and the user hears of it already
    // After the other has opened, because the application ends with its last window.
    windows.mainWindow?.destroy();
  }
  const failureReason = reasonWorthTelling(error, isDamaged);
  upgrade.publishDesktopUpgradeSnapshot({
    phase: 'failed',
    failureCode: error.code,
    ...(failureReason && { failureReason }),
    canRetry: error.code !== 'data_too_new',
    canRestoreBackup: upgrade.recovery !== undefined,
    ...(upgrade.recovery?.backupMadeAt && { backupMadeAt: upgrade.recovery.backupMadeAt }),
    ...(upgrade.recovery?.startsAnew && { startsAnew: true }),
    canOpenBackupDirectory: upgrade.recovery?.openBackupDirectory !== undefined,
    ...(error.code === 'data_unavailable' && { dataFolder: layout.stateRoot }),
  });
  // A newer version can read these data.
  if (error.code === 'data_too_new') void updater?.checkNow();

  const { upgradeWindow, locale } = windows;
  if (upgradeWindow) {
    upgradeWindow.show();
    upgradeWindow.focus();
    return;
  }
  // The data were fine when the application began to check itself.
  const text = isSelfCheck ? [] : [desktopUpgradeFailureCopy(locale, error.code)];
  // What nobody has classified may still say what to do, such as which program to install.
  if (reason instanceof Error && !(reason instanceof DesktopUpgradeError)) text.push(reason.message);
  try {
    const closed = shell.dialogs.showError(desktopHostCopy(locale, 'error.startup.title'), text.join('\n\n'));
    // Nobody may be there to close it.
    await (isSelfCheck ? Promise.race([closed, wait(unattendedBoxMs)]) : closed);
  } catch (failure) {
    console.error('[Desktop Upgrade] the error box did not open', failure);
  }
  shell.application.quit();
}

/** Whatever belongs to the upgrade has said so: what nobody has classified has failed after it. */
function classify(reason: unknown): DesktopUpgradeError {
  if (reason instanceof DesktopUpgradeError) return reason;
  return new DesktopUpgradeError('runtime_start_failed', 'The application did not start', { cause: reason });
}

/** What only the user can mend, or whoever helps them. */
function reasonWorthTelling({ code, cause, message }: DesktopUpgradeError, isDamaged: boolean): string | undefined {
  if (cause instanceof RuntimeUpgradeFailedError) return cause.message;
  // Such as which file of the storage is in the way.
  if (code === 'migration_failed' && cause instanceof Error) return cause.message;
  if (cause instanceof Error && presentAgentError(cause).detail?.code === 'storage_full') return cause.message;
  // The database is whole, so something else beside it is wrong, and users only read that nothing can be read.
  if (code !== 'data_unavailable' || isDamaged) return undefined;
  return cause instanceof Error ? `${message}: ${cause.message}` : message;
}

/** The runtime ends without a word for us when it meets a damaged page of the database, which may be long after the start. */
async function explainFailure(error: DesktopUpgradeError, layout: DesktopStorageLayout): Promise<DesktopUpgradeError> {
  if (error.code !== 'runtime_start_failed' || !(await isWorkspaceDamaged(layout))) return error;
  return new DesktopUpgradeError('data_unavailable', 'The Workspace database is damaged', { cause: error });
}
