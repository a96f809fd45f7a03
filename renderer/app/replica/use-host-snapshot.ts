import { useEffect, useLayoutEffect, useState } from 'react';
import type { AmbrelDesktop } from '../../../shared/contracts/desktop.js';
import { ambrelDesktop } from '../bridge/ambrel-desktop.js';
import { reportClientError } from '../errors/report-client-error.js';

const firstRetryMs = 500;
const longestRetryMs = 15_000;

export interface HostSnapshotSource<Snapshot> {
  /** The name under which a failed read stands in the log. */
  failureEvent: string;
  /** What is known already when the window is mounted. The read that follows puts it right where it has aged. */
  takeEarly?(): Snapshot | undefined;
  read(desktop: AmbrelDesktop): Promise<Snapshot>;
  subscribe?(desktop: AmbrelDesktop, listener: (snapshot: Snapshot) => void): () => void;
}

/**
 * What the host last said, in an answer or unasked, and a way to replace it by what the page knows better. Each snapshot
 * is taken by itself and a failed read is repeated: the ways out of a failed start must not wait for anything else. The
 * source has to stay the same object.
 */
export function useHostSnapshot<Snapshot>(
  source: HostSnapshotSource<Snapshot>,
): [Snapshot | undefined, (snapshot: Snapshot) => void] {
  const [snapshot, setSnapshot] = useState<Snapshot>();
  // Not as the first state: what it brings on the screen must speak to the host after everything around it has done so.
  useLayoutEffect(() => setSnapshot(source.takeEarly?.()), [source]);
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
        reportClientError(source.failureEvent, error);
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
  return [snapshot, setSnapshot];
}
