/*
 * Ties the host's sign-in state to the generic snapshot hook: an early snapshot, a direct read and
 * a subscription are handed over together, with the event name for a failed read.
 */
import type { AuthSnapshot } from '../../../shared/contracts/authentication.js';
import { earlyAuthSnapshot } from '../../app/bridge/early-auth-snapshot.js';
import { type HostSnapshotSource, useHostSnapshot } from '../../app/replica/use-host-snapshot.js';

const authentication: HostSnapshotSource<AuthSnapshot> = {
  failureEvent: 'renderer.auth.read-failed',
  takeEarly: () => earlyAuthSnapshot.take(),
  read: (desktop) => desktop.getAuthSnapshot(),
  subscribe: (desktop, listener) => desktop.subscribeAuth(listener),
};

/** The host's sign-in state: unknown until it has answered or pushed one. */
export const useAuthSnapshot = (): [AuthSnapshot | undefined, (snapshot: AuthSnapshot) => void] =>
  useHostSnapshot(authentication);
