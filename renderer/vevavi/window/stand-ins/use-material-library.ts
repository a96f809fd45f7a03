import type { WorkspaceReplica } from '../../../app/replica/workspace-state.js';
import type { MaterialLibrary, MaterialLibraryState } from '../../context/material-library.js';
import type { VevaviViewStore } from '../../context/vevavi-view.js';

const refuse = () => Promise.reject(new Error('The material library is not built yet'));

const closed: MaterialLibraryState = { libraryOpen: false, agentSessionIds: new Set() };

const closedLibrary: MaterialLibrary = {
  getState: () => closed,
  subscribe: () => () => {},
  rememberLibraryAgentSession() {},
  loadMaterialLibrary: refuse,
  openMaterialLibraryWorkspace: refuse,
  closeMaterialLibraryWorkspace: async () => {},
  hideMaterialLibrary() {},
  importAssets: refuse,
  loadMore: refuse,
  openItem: refuse,
  projectMany: refuse,
  saveItem: refuse,
  deleteItem: refuse,
  restoreItem: refuse,
  setFavorite: refuse,
  createCollection: refuse,
  addToCollection: refuse,
  removeFromCollection: refuse,
};

/**
 * Holds the place of `screens/material-library/use-material-library.ts`: a library that stays closed. The real one is
 * made once too, and reads replica and view when it is asked for something.
 */
export function useMaterialLibrary(_input: { replica: WorkspaceReplica; view: VevaviViewStore }): MaterialLibrary {
  return closedLibrary;
}
