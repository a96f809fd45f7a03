/*
 * Connects the upgrade window to the host: it reads the upgrade snapshot, the app info and the
 * update snapshot through hooks and passes them on as props, so that the window itself only draws.
 */
import type { ReactNode } from 'react';
import type { DesktopUpgradeSnapshot } from '../../../shared/contracts/desktop.js';
import { useAppInfo } from '../../app/replica/use-app-info.js';
import { useAppUpdateSnapshot } from '../../app/replica/use-app-update-snapshot.js';
import { type HostSnapshotSource, useHostSnapshot } from '../../app/replica/use-host-snapshot.js';
import { DesktopUpgradeWindow } from './desktop-upgrade-window.js';

const desktopUpgrade: HostSnapshotSource<DesktopUpgradeSnapshot> = {
  failureEvent: 'renderer.upgrade.read-failed',
  read: (desktop) => desktop.getDesktopUpgradeSnapshot(),
  subscribe: (desktop, listener) => desktop.subscribeDesktopUpgrade(listener),
};

/**
 * Stands in while the hook has no snapshot yet. A phase other than failed shows progress and no
 * recovery buttons.
 */
const beforeTheFirstAnswer: DesktopUpgradeSnapshot = { phase: 'preparing', canRetry: false };

export function DesktopUpgradeWindowRoot(): ReactNode {
  const [upgrade = beforeTheFirstAnswer] = useHostSnapshot(desktopUpgrade);
  return <DesktopUpgradeWindow appInfo={useAppInfo()} update={useAppUpdateSnapshot()} upgrade={upgrade} />;
}
