import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { ambrelDesktop } from '../bridge/ambrel-desktop.js';
import { useErrorMessage } from '../errors/use-error-message.js';
import { SnapshotReplica } from './snapshot-replica.js';
import type { WorkspaceState } from './workspace-state.js';

/** Once, in the main window, which hands it on. */
export function useWorkspaceState(): WorkspaceState {
  const errorMessage = useErrorMessage();
  const newestErrorMessage = useRef(errorMessage);
  useEffect(() => {
    newestErrorMessage.current = errorMessage;
  }, [errorMessage]);
  const [replica] = useState(
    () =>
      new SnapshotReplica({
        bridge: ambrelDesktop(),
        errorMessage: (...failure) => newestErrorMessage.current(...failure),
        now: Date.now,
      }),
  );
  useEffect(() => replica.start(), [replica]);
  return useSyncExternalStore(replica.subscribe, replica.getState);
}
