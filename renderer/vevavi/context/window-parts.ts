import type { WorkspaceState } from '../../app/replica/workspace-state.js';
import type { AgentCommands, WorkspaceNavigation } from './agent-commands.js';
import type { MaterialLibrary } from './material-library.js';
import type { VevaviViewStore } from './vevavi-view.js';

export type AppView = 'projects' | 'workspace';

/** What the window creates once and hands to its screens. */
export interface WindowParts {
  state: WorkspaceState;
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
  /** Only while somebody is signed in. */
  signOut?(): void;
}

export interface AccountProfile {
  identity?: string;
  signedIn: boolean;
  remainingUsage?: number;
}
