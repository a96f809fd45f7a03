import { useEffect, useState } from 'react';
import type { AmbrelDesktop } from '../../../shared/contracts/desktop.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import { reportClientError } from '../../app/errors/report-client-error.js';

const firstRetryMs = 500;
const longestRetryMs = 15_000;

export interface HostSnapshotSource<Snapshot> {
  read(desktop: AmbrelDesktop): Promise<Snapshot>;
  subscribe?(desktop: AmbrelDesktop, listener: (snapshot: Snapshot) => void): () => void;
}

/**
 * What the host last said, in an answer or unasked. Each snapshot is taken by itself and a failed read is repeated: the
 * ways out of a failed start must not wait for anything else. The source has to stay the same object.
 */
export function useHostSnapshot<Snapshot>(source: HostSnapshotSource<Snapshot>): Snapshot | undefined {
  const [snapshot, setSnapshot] = useState<Snapshot>();
  useEffect(() => {
    const desktop = ambrelDesktop();
    if (!desktop) return;
    // A push is newer than any read that is still on its way.
    let waiting = true;
    let retry: ReturnType<typeof setTimeout> | undefined;
    const take = (next: Snapshot) => {
      waiting = false;
      setSnapshot(next);
    };
    const read = async (retryMs: number): Promise<void> => {
      try {
        const next = await source.read(desktop);
        if (waiting) take(next);
      } catch (error) {
        reportClientError('renderer.upgrade.read-failed', error);
        if (waiting) retry = setTimeout(read, retryMs, Math.min(retryMs * 2, longestRetryMs));
      }
    };
    const unsubscribe = source.subscribe?.(desktop, take);
    void read(firstRetryMs);
    return () => {
      waiting = false;
      clearTimeout(retry);
      unsubscribe?.();
    };
  }, [source]);
  return snapshot;
}
