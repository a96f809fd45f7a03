import { createContext, useContext } from 'react';
import type { ActiveSession, ProviderStatus } from '../../../shared/contracts/application.js';
import type { ActiveVevavi } from '../../../shared/contracts/vevavi.js';
import { useSlice } from './use-slice.js';
import type { WorkspaceReplica, WorkspaceState } from './workspace-state.js';

/** The main window gives it to all its parts. */
export const WorkspaceReplicaContext = createContext<WorkspaceReplica | undefined>(undefined);

/** The replica itself, for functions that read the state when they are called. What is drawn asks `useWorkspace`. */
export function useWorkspaceReplica(): WorkspaceReplica {
  const replica = useContext(WorkspaceReplicaContext);
  if (!replica) throw new Error('Only parts of the main window have its replica');
  return replica;
}

/** A slice of what the window knows: `useWorkspace(({ snapshot }) => snapshot?.sessions)`. */
export function useWorkspace<Slice>(select: (state: WorkspaceState) => Slice): Slice {
  return useSlice(useWorkspaceReplica(), select);
}

/** A slice of the open conversation, for parts that are there only while there is one. */
export function useActiveSession<Slice>(select: (session: ActiveSession) => Slice): Slice {
  return useWorkspace(({ snapshot }) => select(present(snapshot?.activeSession)));
}

/** A slice of the open canvas, for parts that are there only while there is one. */
export function useActiveVevavi<Slice>(select: (vevavi: ActiveVevavi) => Slice): Slice {
  return useWorkspace(({ snapshot }) => select(present(snapshot?.activeVevavi)));
}

/** The models that there are. Use it only where a snapshot has come. */
export function useProviders(): ProviderStatus {
  return useWorkspace(({ snapshot }) => present(snapshot?.providers));
}

/** React asks once more after the last one was closed, takes the error as a change, and removes the part. */
function present<Value>(value: Value | undefined): Value {
  if (value === undefined) throw new Error('What this part shows is not open');
  return value;
}
