import { useEffect, useState } from 'react';
import type { AuthSnapshot } from '../../../shared/contracts/authentication.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { reportClientError } from '../../app/errors/report-client-error.js';

const firstRetryMs = 500;
const longestRetryMs = 15_000;

/** The host's sign-in state: unknown until it has answered or pushed one. */
export function useAuthSnapshot(): [AuthSnapshot | undefined, (snapshot: AuthSnapshot) => void] {
  const [snapshot, setSnapshot] = useState<AuthSnapshot>();
  useEffect(() => {
    const desktop = ambrelDesktop();
    if (!desktop) return;
    // A push is newer than any read that is still on its way.
    let waiting = true;
    let retry: ReturnType<typeof setTimeout> | undefined;
    const take = (next: AuthSnapshot) => {
      waiting = false;
      setSnapshot(next);
    };
    const read = async (retryMs: number): Promise<void> => {
      try {
        const next = await desktop.getAuthSnapshot();
        if (waiting) take(next);
      } catch (error) {
        reportClientError('renderer.auth.read-failed', error);
        if (waiting) retry = setTimeout(read, retryMs, Math.min(retryMs * 2, longestRetryMs));
      }
    };
    const unsubscribe = desktop.subscribeAuth(take);
    void read(firstRetryMs);
    return () => {
      waiting = false;
      clearTimeout(retry);
      unsubscribe();
    };
  }, []);
  return [snapshot, setSnapshot];
}
