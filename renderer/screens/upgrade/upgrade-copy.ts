import type { AppUpdateSnapshot, DesktopUpgradeSnapshot } from '../../../shared/contracts/desktop.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { type Translate, translate } from '../../app/locale/translate.js';
import { upgradeUpdateAction } from './upgrade-update-action.js';

export interface UpgradeCopy {
  heading: string;
  status: string;
  /** How far the update is, where only a newer application can read the data. */
  update?: string;
}

/** The window's words for what the host says about the start and about updates. */
export function upgradeCopy(
  locale: AppLocale,
  upgrade: DesktopUpgradeSnapshot,
  { update, currentVersion }: { update?: AppUpdateSnapshot; currentVersion?: string } = {},
): UpgradeCopy {
  const t: Translate = (key, values) => translate(locale, key, values);
  const { phase, failureCode = 'migration_failed' } = upgrade;
  if (phase !== 'failed') return { heading: t('upgrade.title'), status: t(`upgrade.phase.${phase}`) };
  return {
    heading: t(cannotStart.has(failureCode) ? 'upgrade.phase.startFailed' : 'upgrade.phase.failed'),
    status: t(`upgrade.failure.${failureCode}`),
    ...(failureCode === 'data_too_new' && { update: updateStatus(t, update, currentVersion) }),
  };
}

/** Failures of a start without an upgrade that could be to blame. */
const cannotStart: ReadonlySet<DesktopUpgradeSnapshot['failureCode']> = new Set([
  'runtime_start_failed',
  'data_unavailable',
]);

function updateStatus(t: Translate, update?: AppUpdateSnapshot, currentVersion?: string): string {
  const version = update?.availableVersion ?? t('upgrade.update.newVersion');
  switch (upgradeUpdateAction(update)) {
    case 'checking':
      return t('upgrade.update.checking');
    case 'preparing':
      return t('upgrade.update.preparing', { version });
    case 'restart':
      return t('upgrade.update.ready', { version });
    case 'download':
      return t('upgrade.update.manualDownload');
    case 'check':
      if (update?.state === 'error') return t('upgrade.update.checkFailed');
      return currentVersion
        ? t('upgrade.update.currentVersion', { version: currentVersion })
        : t('upgrade.update.checking');
  }
}
