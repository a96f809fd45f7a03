import { setSilentFolders } from '../../platform/silent-folders.js';
import type { RuntimeEvent } from '../../shared/contracts/runtime-messages.js';
import { accountRefreshSourceForRuntimeEvent } from '../account/account-refresh-source.js';
import type { AuthBroker } from '../account/auth-broker.js';
import type { DesktopWindowManager } from '../windows/desktop-window-manager.js';
import { pushToWindows } from '../windows/push-to-windows.js';
import type { AccountFollowUp } from './account-follow-up.js';

export interface RuntimeEventRouteDependencies {
  getAuthBroker(): Pick<AuthBroker, 'observeUsagePowerBalance'> | undefined;
  windows: Pick<DesktopWindowManager, 'rendererWindows'>;
  accounts: Pick<AccountFollowUp, 'refreshAccountAfterUsage'>;
}

/** Where each event of the runtime goes, in the order in which they come. Snapshots are prepared for pages by now. */
export function createRuntimeEventRoute(dependencies: RuntimeEventRouteDependencies): (event: RuntimeEvent) => void {
  const { getAuthBroker, windows, accounts } = dependencies;
  return (event) => {
    if (event.type === 'account.power-balance.observed') {
      // Pages see it as part of the account.
      getAuthBroker()?.observeUsagePowerBalance(event.powerBalanceAmount);
      return;
    }
    if (event.type === 'folders.silent') {
      setSilentFolders(event.folders);
      return;
    }
    const source = accountRefreshSourceForRuntimeEvent(event);
    if (source) accounts.refreshAccountAfterUsage(source);
    pushToWindows(windows.rendererWindows(), 'desktop:event', event);
  };
}
