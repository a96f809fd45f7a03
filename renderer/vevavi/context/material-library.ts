import type { MaterialLibraryWorkspaceContext } from '../../../shared/contracts/agent-execution.js';
import type {
  MaterialLibraryCollection,
  MaterialLibraryItem,
  MaterialLibraryOptions,
  MaterialLibraryPage,
} from '../../../shared/contracts/assets.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import type { Store } from '../../app/replica/use-slice.js';

export interface MaterialLibraryState {
  libraryOpen: boolean;
  /** The library as far as it was read. */
  materialLibrary?: MaterialLibraryPage;
  /** The newest attempt to read it did not succeed, and the user was told. */
  readFailed: boolean;
  /** What goes along with a message to the library's agent. */
  selectedItems: readonly MaterialLibraryItem[];
  /** How many files are still to come from an import. */
  importingCount: number;
  /** What the library's agent is told; nothing can be sent to it before this is there. */
  workspaceContext?: MaterialLibraryWorkspaceContext;
  agentSessionIds: ReadonlySet<string>;
}

/** The library as the window holds it. A `false` or missing answer means: failed, and already shown. */
export interface MaterialLibrary extends Store<MaterialLibraryState> {
  rememberLibraryAgentSession(vevaviId: string, sessionId: string): void;
  loadMaterialLibrary(sessionId: string, options?: MaterialLibraryOptions): Promise<MaterialLibraryPage | undefined>;
  /** Shows something else of it. What is not named stays as the user has last asked for it. */
  changeView(change: MaterialLibraryOptions): Promise<MaterialLibraryPage | undefined>;
  openMaterialLibraryWorkspace(): Promise<void>;
  /** Goes back to the conversation that was open before. */
  closeMaterialLibraryWorkspace(): Promise<void>;
  hideMaterialLibrary(): void;
  /** Brings in these files, or asks for some. */
  importAssets(dropped?: File[]): Promise<void>;
  loadMore(): Promise<MaterialLibraryPage | undefined>;
  /** Says which places of the page the user sees. */
  lookAt(start: number, end: number): void;
  /** Says what is selected, and how to select something else as well. */
  noteSelection(
    items: readonly MaterialLibraryItem[],
    selectAlso?: (others: readonly MaterialLibraryItem[]) => void,
  ): void;
  /** Lets these versions go along with the message to the library's agent. */
  takeAlong(versionIds: readonly string[]): void;
  openItem(item: MaterialLibraryItem): void;
  projectMany(items: MaterialLibraryItem[], position?: Point): Promise<boolean>;
  saveItem(item: MaterialLibraryItem): void;
  /**
   * Deletes items. Like the next, it answers those with which it has worked; the first failure keeps the rest as they
   * are.
   */
  deleteItems(items: MaterialLibraryItem[]): Promise<MaterialLibraryItem[]>;
  restoreItems(items: MaterialLibraryItem[]): Promise<MaterialLibraryItem[]>;
  setFavorite(items: MaterialLibraryItem[], favorite: boolean): Promise<boolean>;
  createCollection(scopeId: string, name: string): Promise<MaterialLibraryCollection | undefined>;
  addToCollection(collectionId: string, items: MaterialLibraryItem[]): Promise<boolean>;
  removeFromCollection(collectionId: string, items: MaterialLibraryItem[]): Promise<boolean>;
}
