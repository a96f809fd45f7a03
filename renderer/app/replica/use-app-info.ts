import type { AppInfo } from '../../../shared/contracts/desktop.js';
import { type HostSnapshotSource, useHostSnapshot } from './use-host-snapshot.js';

const appInfo: HostSnapshotSource<AppInfo> = {
  failureEvent: 'renderer.app-info.read-failed',
  read: (desktop) => desktop.getAppInfo(),
};

/** The version of the application and what else it says about itself. */
export function useAppInfo(): AppInfo | undefined {
  const [info] = useHostSnapshot(appInfo);
  return info;
}
