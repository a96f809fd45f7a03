import { useEffect, useState } from 'react';
import { ambrelDesktop } from '../bridge/ambrel-desktop.js';
import { useWording } from '../errors/use-wording.js';
import { SnapshotReplica } from './snapshot-replica.js';
import type { WorkspaceReplica } from './workspace-state.js';

/** Called once, in the main window, which gives the state to all its parts. */
export function useWorkspaceState(): WorkspaceReplica {
  const { errorMessage } = useWording();
  const [replica] = useState(() => new SnapshotReplica({ bridge: ambrelDesktop(), errorMessage, now: Date.now }));
  useEffect(() => replica.start(), [replica]);
  return replica;
}
