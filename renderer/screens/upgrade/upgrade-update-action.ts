import type { AppUpdateSnapshot } from '../../../shared/contracts/desktop.js';

/** What the user can do about data that only a newer application reads. During the first two there is only waiting. */
export type UpgradeUpdateAction = 'checking' | 'preparing' | 'restart' | 'download' | 'check';

export function upgradeUpdateAction(update?: AppUpdateSnapshot): UpgradeUpdateAction {
  switch (update?.state) {
    case 'checking':
      return 'checking';
    case 'downloading':
      return 'preparing';
    case 'ready':
      return 'restart';
    case 'error':
      return update.downloadUrl ? 'download' : 'check';
    default:
      return 'check';
  }
}
