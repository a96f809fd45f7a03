/*
 * Follows how far the host is with an update: undefined until a read or a push brings the first
 * snapshot.
 */
import type { AppUpdateSnapshot } from '../../../shared/contracts/desktop.js';
import { type HostSnapshotSource, useHostSnapshot } from './use-host-snapshot.js';

/**
 * One object for all renders, since a new one would subscribe and read again.
 */
const appUpdate: HostSnapshotSource<AppUpdateSnapshot> = {
  failureEvent: 'renderer.app-update.read-failed',
  read: (desktop) => desktop.getAppUpdateSnapshot(),
  subscribe: (desktop, listener) => desktop.subscribeAppUpdate(listener),
};

/** How far the application is with a newer version of itself. */
export function useAppUpdateSnapshot(): AppUpdateSnapshot | undefined {
  const [snapshot] = useHostSnapshot(appUpdate);
  return snapshot;
}
