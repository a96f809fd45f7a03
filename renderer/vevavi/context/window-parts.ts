import { createContext, useContext } from 'react';
import { useSlice } from '../../app/replica/use-slice.js';
import type { WorkspaceReplica } from '../../app/replica/workspace-state.js';
import type { AgentCommands, WorkspaceNavigation } from './agent-commands.js';
import type { MaterialLibrary, MaterialLibraryState } from './material-library.js';
import type { VevaviViewState, VevaviViewStore } from './vevavi-view.js';

export type AppView = 'projects' | 'workspace';

/**
 * What the window makes once and gives to all its screens. None of it is ever replaced: what changes are the states of
 * the replica, the view and the library, and whoever draws something of them asks for that slice alone.
 */
export interface WindowParts {
  replica: WorkspaceReplica;
  view: VevaviViewStore;
  library: MaterialLibrary;
  navigation: WorkspaceNavigation;
  agent: AgentCommands;
  actions: WindowActions;
}

export interface WindowActions {
  openMembership(): void;
  openTools(): void;
  openCommunity(): void;
  openSettings(): void;
  /** Offered only while somebody is signed in. */
  signOut?(): void;
  /** Tells whether the agent is at work. Its task pauses when the user signs out. */
  isAgentAtWork?(): boolean;
}

export interface AccountProfile {
  identity?: string;
  signedIn: boolean;
  /** The sign-in has ended, and the projects are open all the same. */
  needsSignIn?: boolean;
  remainingUsage?: number;
}

export const WindowPartsContext = createContext<WindowParts | undefined>(undefined);

export function useWindowParts(): WindowParts {
  const parts = useContext(WindowPartsContext);
  if (!parts) throw new Error('Only screens of the main window have its parts');
  return parts;
}

/** A slice of how the user looks at the canvas: `useVevaviView(({ selectedNodeIds }) => selectedNodeIds)`. */
export function useVevaviView<Slice>(select: (state: VevaviViewState) => Slice): Slice {
  return useSlice(useWindowParts().view, select);
}

/** A slice of the material library: `useMaterialLibraryState(({ libraryOpen }) => libraryOpen)`. */
export function useMaterialLibraryState<Slice>(select: (state: MaterialLibraryState) => Slice): Slice {
  return useSlice(useWindowParts().library, select);
}
