/*
 * Turns the upgrade snapshot into one of two views: progress while the start is under way, or a
 * failure mark with the recovery buttons. The wording comes from upgradeCopy, while the notes on
 * data folder, backup and failure reason appear whenever the snapshot carries them. The component
 * keeps no state, so every change arrives as new props.
 */
import './upgrade.css';
import type { ReactNode } from 'react';
import type { AppInfo, AppUpdateSnapshot, DesktopUpgradeSnapshot } from '../../../shared/contracts/desktop.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { BrandHeader } from '../../app/ui/brand-logo.js';
import { WorkingMark } from '../../app/ui/icon.js';
import { upgradeCopy } from './upgrade-copy.js';
import { UpgradeRecovery } from './upgrade-recovery.js';

/** Shows how far the start has come. When it fails this is the only window there is, and holds every way out. */
export function DesktopUpgradeWindow({
  appInfo,
  update,
  upgrade,
}: {
  appInfo?: AppInfo;
  update?: AppUpdateSnapshot;
  upgrade: DesktopUpgradeSnapshot;
}): ReactNode {
  const { locale, t, formatDate } = useLocale();
  // The update snapshot's version wins over the one in the app info. If both are absent,
  // currentVersion is undefined, and the text that would name it says that a version is being
  // looked for.
  const copy = upgradeCopy(locale, upgrade, { update, currentVersion: update?.currentVersion ?? appInfo?.version });
  // Decides both the mark at the top and the lower half, so that progress and recovery never show
  // together.
  const failed = upgrade.phase === 'failed';
  return (
    <main className="upgrade" aria-live="polite">
      <BrandHeader />
      {failed ? (
        <span className="upgrade__mark is-failed" aria-hidden="true">
          !
        </span>
      ) : (
        <WorkingMark className="upgrade__mark" />
      )}
      <h1>{copy.heading}</h1>
      <p>{copy.status}</p>
      {copy.update && <p role="status">{copy.update}</p>}
      {upgrade.dataFolder && <p className="note">{t('upgrade.dataFolder', { folder: upgrade.dataFolder })}</p>}
      {upgrade.backupMadeAt && (
        <p className="note">{t('upgrade.backupMadeAt', { date: formatDate(upgrade.backupMadeAt) })}</p>
      )}
      {upgrade.startsAnew && <p className="note">{t('upgrade.startsAnew')}</p>}
      {upgrade.failureReason && <p className="note">{upgrade.failureReason}</p>}
      {failed ? (
        <UpgradeRecovery upgrade={upgrade} update={update} failureText={copy.status} />
      ) : (
        <>
          <span className="progress progress--open" aria-hidden="true">
            <i />
          </span>
          <p className="note">{t('upgrade.patience')}</p>
        </>
      )}
    </main>
  );
}
