import type { ReactNode } from 'react';
import type { AppUpdateSnapshot, DesktopAppInfo, DesktopUpgradeSnapshot } from '../../../shared/contracts/desktop.js';
import { DesktopUpgradeWindow } from './desktop-upgrade-window.js';
import { type HostSnapshotSource, useHostSnapshot } from './use-host-snapshot.js';

const appInfo: HostSnapshotSource<DesktopAppInfo> = {
  read: (desktop) => desktop.getAppInfo(),
};
const appUpdate: HostSnapshotSource<AppUpdateSnapshot> = {
  read: (desktop) => desktop.getAppUpdateSnapshot(),
  subscribe: (desktop, listener) => desktop.subscribeAppUpdate(listener),
};
const desktopUpgrade: HostSnapshotSource<DesktopUpgradeSnapshot> = {
  read: (desktop) => desktop.getDesktopUpgradeSnapshot(),
  subscribe: (desktop, listener) => desktop.subscribeDesktopUpgrade(listener),
};

const beforeTheFirstAnswer: DesktopUpgradeSnapshot = { phase: 'preparing', canRetry: false };

export function DesktopUpgradeWindowRoot(): ReactNode {
  return (
    <DesktopUpgradeWindow
      appInfo={useHostSnapshot(appInfo)}
      update={useHostSnapshot(appUpdate)}
      upgrade={useHostSnapshot(desktopUpgrade) ?? beforeTheFirstAnswer}
    />
  );
}
