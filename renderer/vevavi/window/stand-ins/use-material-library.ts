import type { AppSnapshot } from '../../../../shared/contracts/application.js';
import type { InvokeCommand } from '../../../app/replica/workspace-state.js';
import type { ArtifactPreview } from '../../context/artifact-preview.js';
import type { MaterialLibrary } from '../../context/material-library.js';

const refuse = () => Promise.reject(new Error('The material library is not built yet'));

const closedLibrary: MaterialLibrary = {
  libraryOpen: false,
  agentSessionIds: new Set(),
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

/** Holds the place of `screens/material-library/use-material-library.ts`: a library that stays closed. */
export function useMaterialLibrary(_input: {
  snapshot?: AppSnapshot;
  activeSessionId: { current: string | undefined };
  invoke: InvokeCommand;
  setError(message: string | null): void;
  setPreview(preview: ArtifactPreview): void;
  closeTrash(): void;
}): MaterialLibrary {
  return closedLibrary;
}
