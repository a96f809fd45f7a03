/*
 * Offers the ways out of a failed start as buttons and runs the host operation behind each. The
 * snapshot decides which buttons appear and which one stands out, and upgradeUpdateAction picks
 * the update button. Each click goes through useHostOperations, which remembers the running
 * operation and whether the last one failed.
 */
import { type ReactNode, useState } from 'react';
import type { AmbrelDesktop, AppUpdateSnapshot, DesktopUpgradeSnapshot } from '../../../shared/contracts/desktop.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { reportClientError } from '../../app/errors/report-client-error.js';
import { UpgradeFeedbackDialog } from '../../app/feedback/upgrade-feedback-dialog.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import { type UpgradeUpdateAction, upgradeUpdateAction } from './upgrade-update-action.js';

/**
 * Operations are compared by reference to find the running one, so they must be constants outside
 * the component. A function made anew at each draw would never match.
 */
type HostOperation = (desktop: AmbrelDesktop) => Promise<unknown>;

/** The ways out of a failed start: each that the host offers, and those that always exist. */
export function UpgradeRecovery({
  upgrade: { failureCode, canRetry, canRestoreBackup, startsAnew, backupMadeAt, canOpenBackupDirectory },
  update,
  failureText,
}: {
  upgrade: DesktopUpgradeSnapshot;
  update?: AppUpdateSnapshot;
  failureText: string;
}): ReactNode {
  const { t } = useLocale();
  const { run, running, hasFailed } = useHostOperations();
  // Trying again does not make newer data readable, so retry loses its emphasis here whatever
  // retryLook says.
  const needsUpdate = failureCode === 'data_too_new';
  // Damaged data stay so, however often the user tries.
  const [retryLook, restoreLook] =
    startsAnew || backupMadeAt !== undefined ? ['btn--line', 'btn--solid'] : ['btn--solid', 'btn--line'];
  // Without an updater, as on Linux, the user gets the new version as they got this one.
  const canUpdate = needsUpdate && update?.state !== 'disabled';
  // upgradeCopy asks the same function about the same snapshot, so the text above and this button
  // agree.
  const updateAction = upgradeUpdateAction(update);
  // A null operation gives a disabled button that only tells a state, such as “Checking…”.
  // Otherwise a button is disabled just while its own operation runs.
  const button = (look: string, label: string, operation: HostOperation | null) => (
    <button
      type="button"
      className={`btn ${look}`}
      disabled={!operation || running === operation}
      onClick={() => operation && void run(operation)}
    >
      {label}
    </button>
  );
  const updateButton = (action: UpgradeUpdateAction, look: string) =>
    button(look, t(`upgrade.update.action.${action}`), updateOperations[action]);
  // Example: with startsAnew and both canRetry and canRestoreBackup set, retry is outlined, and
  // the solid button reads “Start anew” but still calls operations.restore.
  return (
    <>
      {hasFailed && (
        <p className="failure" role="alert">
          <Icon name="warning" />
          <span>{t('upgrade.actionFailed')}</span>
        </p>
      )}
      <div className="upgrade__row">
        {canUpdate && updateButton(updateAction, 'btn--solid')}
        {canUpdate && updateAction === 'download' && updateButton('check', 'btn--line')}
        {canRetry && button(needsUpdate ? 'btn--line' : retryLook, t('upgrade.retry'), operations.retry)}
        {canRestoreBackup &&
          button(restoreLook, t(startsAnew ? 'upgrade.startAnew' : 'upgrade.restore'), operations.restore)}
      </div>
      <div className="upgrade__row upgrade__row--small">
        {canOpenBackupDirectory && button('btn--small', t('upgrade.backups'), operations.openBackups)}
        {button('btn--small', t('upgrade.logs'), operations.openLogs)}
        {button('btn--small', t('upgrade.quit'), operations.quit)}
        <UpgradeFeedbackDialog failureText={failureText} />
      </div>
    </>
  );
}

const operations = {
  retry: (desktop) => desktop.retryDesktopUpgrade(),
  restore: (desktop) => desktop.restoreDesktopUpgradeBackup(),
  openBackups: (desktop) => desktop.openDesktopUpgradeBackupDirectory(),
  openLogs: (desktop) => desktop.openDesktopUpgradeLogs(),
  quit: (desktop) => desktop.quitDesktopUpgrade(),
} satisfies Record<string, HostOperation>;

/**
 * The two null entries are states in which the user can only wait. The Record type demands an
 * entry for every action.
 */
const updateOperations: Readonly<Record<UpgradeUpdateAction, HostOperation | null>> = {
  checking: null,
  preparing: null,
  restart: (desktop) => desktop.installAppUpdate(),
  download: (desktop) => desktop.openAppUpdateDownload(),
  check: (desktop) => desktop.checkForAppUpdate(),
};

/** What succeeds ends this window or comes back as a new snapshot. Only a failure has to be told here. */
function useHostOperations() {
  const [running, setRunning] = useState<HostOperation>();
  const [hasFailed, setFailed] = useState(false);
  const run = async (operation: HostOperation) => {
    const desktop = ambrelDesktop();
    if (!desktop) return;
    // Takes away the message of an earlier failure before the new attempt.
    setFailed(false);
    // A large backup takes its time, and must not be restored twice at once.
    setRunning(() => operation);
    try {
      await operation(desktop);
    } catch (error) {
      // The user sees only a general text, so the error itself is reported here.
      reportClientError('renderer.upgrade.action-failed', error);
      setFailed(true);
    } finally {
      // Runs after success and failure alike, so that the button can be used again if the window
      // stays.
      setRunning(undefined);
    }
  };
  return { run, running, hasFailed };
}
