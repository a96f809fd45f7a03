import type {
  MaterialLibraryItem,
  MaterialLibraryOptions,
  MaterialLibraryPage,
} from '../../../shared/contracts/assets.js';
import { ambrelDesktop } from '../../app/bridge/ambrel-desktop.js';
import type { Wording } from '../../app/errors/use-wording.js';
import type { WorkspaceReplica } from '../../app/replica/workspace-state.js';
import {
  isSameView,
  materialItemKey,
  materialLibraryQuery,
  mergeMaterialLibraryPage,
  refreshMaterialLibraryPage,
} from './material-library-page.js';

export interface LibraryPagesInput {
  replica: Pick<WorkspaceReplica, 'activeSessionId' | 'setError'>;
  wording: Pick<Wording, 'errorMessage'>;
  onChange(): void;
}

/** Reads the library. Whatever arrives in which order: only the newest request says what is shown, or what went wrong. */
export class LibraryPages {
  readonly #input: LibraryPagesInput;
  #page?: MaterialLibraryPage;
  /** What the user last asked to see, which may still be on its way. */
  #wanted: MaterialLibraryOptions = {};
  #failed = false;
  #request = 0;
  /** The places of the page that the user sees. */
  #inView = { start: 0, end: Number.POSITIVE_INFINITY };
  /** Whether the newest request brings a view from its beginning. */
  #viewIsComing = false;

  constructor(input: LibraryPagesInput) {
    this.#input = input;
  }

  /** All that has been read of the view, as one page. */
  get page(): MaterialLibraryPage | undefined {
    return this.#page;
  }

  /** Whether the newest request has failed. */
  get failed(): boolean {
    return this.#failed;
  }

  /** Nobody looks any more: what is on its way is neither shown nor told when it fails. The next reading brings it. */
  cancel(): void {
    this.#request += 1;
    this.#viewIsComing = false;
  }

  /** Forgets what was read, with what is still on its way. */
  drop(): void {
    this.cancel();
    this.#page = undefined;
    this.#wanted = {};
    this.#failed = false;
    this.#input.onChange();
  }

  load(
    sessionId: string,
    { append = false, ...options }: MaterialLibraryOptions & { append?: boolean } = {},
  ): Promise<MaterialLibraryPage | undefined> {
    this.#input.replica.setError(null);
    if (!append) this.#wanted = options;
    this.#viewIsComing = !append;
    return this.#read(sessionId, async (ask) => {
      const page = await ask(options);
      return append ? mergeMaterialLibraryPage(this.#page, page) : page;
    });
  }

  /** Goes on from what the user last asked to see, not from what has come of it so far. */
  async changeView(change: MaterialLibraryOptions): Promise<MaterialLibraryPage | undefined> {
    const { current: sessionId } = this.#input.replica.activeSessionId;
    return sessionId ? this.load(sessionId, { ...materialLibraryQuery(this.#wanted), ...change }) : undefined;
  }

  async loadMore(): Promise<MaterialLibraryPage | undefined> {
    const { current: sessionId } = this.#input.replica.activeSessionId;
    const page = this.#page;
    // The rest of what the user is leaving must not take the place of what was asked for.
    if (!sessionId || page?.nextCursor === undefined || this.#viewIsComing) return undefined;
    return this.load(sessionId, { ...materialLibraryQuery(page, page.nextCursor), append: true });
  }

  lookAt(start: number, end: number): void {
    this.#inView = { start, end };
  }

  /** Shows at once what has become of some materials; nothing for one that has gone. Read the library again after it. */
  change(
    materials: readonly MaterialLibraryItem[],
    change: (item: MaterialLibraryItem) => MaterialLibraryItem | undefined,
  ): void {
    const page = this.#page;
    if (!page) return;
    const changed = new Set(materials.map(materialItemKey));
    const items = page.items.flatMap((item) => {
      const now = changed.has(materialItemKey(item)) ? change(item) : item;
      return now && belongsTo(page, now) ? now : [];
    });
    const goneCount = page.items.length - items.length;
    this.#page = {
      ...page,
      items,
      nextCursor: page.nextCursor === undefined ? undefined : page.nextCursor - goneCount,
    };
    this.#input.onChange();
  }

  /**
   * Reads the view again as it is now: who has scrolled stays where they are. Of what was scrolled past, only what is
   * in view is read again, unless the order has changed: what is selected may lie anywhere.
   */
  async reload(): Promise<MaterialLibraryPage | undefined> {
    const { current: sessionId } = this.#input.replica.activeSessionId;
    const shown = this.#page;
    if (!sessionId || !shown) return undefined;
    const wanted = materialLibraryQuery(this.#wanted);
    this.#viewIsComing = true;
    return this.#read(sessionId, async (ask) => {
      let page = await ask(wanted);
      if (!isSameView(page, shown)) return page;
      // What was read for another conversation has lost its pictures.
      const refreshed = page.sessionId === shown.sessionId ? await this.#refresh(shown, page, ask) : undefined;
      if (refreshed) return refreshed;
      const end = shown.nextCursor ?? shown.items.length;
      while (page.nextCursor !== undefined && page.nextCursor < end + countArrived(page, shown)) {
        page = mergeMaterialLibraryPage(page, await ask(materialLibraryQuery(page, page.nextCursor)));
      }
      return page;
    });
  }

  async #refresh(
    shown: MaterialLibraryPage,
    first: MaterialLibraryPage,
    ask: (options: MaterialLibraryOptions) => Promise<MaterialLibraryPage>,
  ): Promise<MaterialLibraryPage | undefined> {
    const { limit } = first;
    let page = refreshMaterialLibraryPage(shown, first);
    const start = Math.max(limit, Math.floor(this.#inView.start / limit) * limit);
    for (let cursor = start; page && cursor < Math.min(this.#inView.end, page.items.length); cursor += limit) {
      page = refreshMaterialLibraryPage(page, await ask(materialLibraryQuery(page, cursor)));
    }
    return page;
  }

  async #read(
    sessionId: string,
    read: (ask: (options: MaterialLibraryOptions) => Promise<MaterialLibraryPage>) => Promise<MaterialLibraryPage>,
  ): Promise<MaterialLibraryPage | undefined> {
    const { replica, wording, onChange } = this.#input;
    this.#request += 1;
    const request = this.#request;
    const isNewest = () => request === this.#request;
    try {
      const page = await read((options) => {
        // Nobody waits for the rest of an answer that was overtaken.
        if (!isNewest()) throw new OvertakenError();
        const desktop = ambrelDesktop();
        if (!desktop) throw new Error('The desktop bridge is not loaded');
        return desktop.listMaterialLibrary({ type: 'material.library.list', sessionId, ...options });
      });
      if (!isNewest()) return undefined;
      this.#viewIsComing = false;
      if (replica.activeSessionId.current !== sessionId) return undefined;
      this.#page = page;
      this.#failed = false;
      onChange();
      return page;
    } catch (error) {
      if (!isNewest()) return undefined;
      this.#viewIsComing = false;
      this.#failed = true;
      if (this.#page) this.#wanted = materialLibraryQuery(this.#page);
      replica.setError(wording.errorMessage(error, 'material.error.read'));
      onChange();
      return undefined;
    }
  }
}

/** How many have come above those that were known. */
function countArrived(now: MaterialLibraryPage, before: MaterialLibraryPage): number {
  const known = new Set(before.items.map(materialItemKey));
  const isKnown = now.items.map((item) => known.has(materialItemKey(item)));
  const end = isKnown.includes(true) ? isKnown.lastIndexOf(true) : isKnown.length;
  return isKnown.slice(0, end).filter((is) => !is).length;
}

function belongsTo({ favoriteOnly, collectionId }: MaterialLibraryPage, item: MaterialLibraryItem): boolean {
  return (!favoriteOnly || item.favorite) && (!collectionId || item.collectionIds.includes(collectionId));
}

class OvertakenError extends Error {}
