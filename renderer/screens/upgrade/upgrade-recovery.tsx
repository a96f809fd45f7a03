import type { ReactNode } from 'react';
import type { AmbrelDesktop, AppUpdateSnapshot, DesktopUpgradeSnapshot } from '../../../shared/contracts/desktop.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { UpgradeFeedbackDialog } from '../../app/feedback/upgrade-feedback-dialog.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { type UpgradeUpdateAction, upgradeUpdateAction } from './upgrade-update-action.js';

/** The ways out of a failed start: each that the host offers, and those that always exist. */
export function UpgradeRecovery({
  upgrade: { failureCode, canRetry, canRestoreBackup, canOpenBackupDirectory },
  update,
  failureText,
}: {
  upgrade: DesktopUpgradeSnapshot;
  update?: AppUpdateSnapshot;
  failureText: string;
}): ReactNode {
  const { t } = useLocale();
  const needsUpdate = failureCode === 'data_too_new';
  // Without an updater, as on Linux, the user gets the new version as they got this one.
  const canUpdate = needsUpdate && update?.state !== 'disabled';
  const updateAction = upgradeUpdateAction(update);
  return (
    <>
      <div className="upgrade__row">
        {canUpdate && <UpdateButton action={updateAction} />}
        {canUpdate && updateAction === 'download' && <UpdateButton action="check" look="btn--line" />}
        {canRetry && (
          <HostButton
            look={needsUpdate ? 'btn--line' : 'btn--solid'}
            label={t('upgrade.retry')}
            onPress={(desktop) => desktop.retryDesktopUpgrade()}
          />
        )}
        {canRestoreBackup && (
          <HostButton
            look="btn--line"
            label={t('upgrade.restore')}
            onPress={(desktop) => desktop.restoreDesktopUpgradeBackup()}
          />
        )}
      </div>
      <div className="upgrade__row upgrade__row--small">
        {canOpenBackupDirectory && (
          <HostButton
            look="btn--small"
            label={t('upgrade.backups')}
            onPress={(desktop) => desktop.openDesktopUpgradeBackupDirectory()}
          />
        )}
        <HostButton
          look="btn--small"
          label={t('upgrade.logs')}
          onPress={(desktop) => desktop.openDesktopUpgradeLogs()}
        />
        <HostButton look="btn--small" label={t('upgrade.quit')} onPress={(desktop) => desktop.quitDesktopUpgrade()} />
        <UpgradeFeedbackDialog failureText={failureText} />
      </div>
    </>
  );
}

const updateOperations: Readonly<Record<UpgradeUpdateAction, ((desktop: AmbrelDesktop) => Promise<unknown>) | null>> = {
  checking: null,
  preparing: null,
  restart: (desktop) => desktop.installAppUpdate(),
  download: (desktop) => desktop.openAppUpdateDownload(),
  check: (desktop) => desktop.checkForAppUpdate(),
};

function UpdateButton({ action, look = 'btn--solid' }: { action: UpgradeUpdateAction; look?: string }): ReactNode {
  const { t } = useLocale();
  return <HostButton look={look} label={t(`upgrade.update.action.${action}`)} onPress={updateOperations[action]} />;
}

/** What the host does ends this window or comes back as a new snapshot, so nobody waits for the answer here. */
function HostButton({
  look,
  label,
  onPress,
}: {
  look: string;
  label: string;
  onPress: ((desktop: AmbrelDesktop) => Promise<unknown>) | null;
}): ReactNode {
  const press = () => {
    const desktop = ambrelDesktop();
    // A failure reaches the log as an unhandled rejection.
    if (desktop) void onPress?.(desktop);
  };
  return (
    <button type="button" className={`btn ${look}`} disabled={!onPress} onClick={press}>
      {label}
    </button>
  );
}
