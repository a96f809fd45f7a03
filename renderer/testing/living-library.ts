/*
 * Keeps a material library in memory and answers the desktop's calls from it. Listing filters,
 * sorts and cuts a page out of `items`; the changing commands replace `items` or add to the
 * collections, so their effect shows in the next listing and nothing is pushed for them.
 * Conversations are different: creating or opening one changes a snapshot held apart from the
 * items and pushes it whole. The constructor registers all answers, so making an instance is
 * enough.
 */
import type { AppSnapshot } from '../../shared/contracts/application.js';
import type {
  MaterialLibraryCollection,
  MaterialLibraryItem,
  MaterialLibraryOptions,
  MaterialLibraryPage,
} from '../../shared/contracts/assets.js';
import type { RuntimeCommandOf } from '../../shared/contracts/runtime-commands.js';
import { runtimeCommandCompleted } from '../../shared/contracts/runtime-messages.js';
import type { FakeAmbrelDesktop } from './fake-ambrel-desktop.js';

/**
 * The ids come from the name, so two materials of one name need their own ids in `change`. Later
 * changes find an item by its asset id.
 */
export function material(name: string, change: Partial<MaterialLibraryItem> = {}): MaterialLibraryItem {
  return {
    assetId: `asset-${name}`,
    versionId: `version-${name}`,
    shape: 'file',
    name,
    fileName: `${name}.png`,
    kind: 'image',
    totalBytes: 1_843_200,
    itemCount: 1,
    integrityStatus: 'verified',
    scopeId: 'library-project',
    deletable: true,
    width: 1440,
    height: 960,
    createdAt: '2030-03-01T08:00:00.000Z',
    updatedAt: '2030-03-01T08:00:00.000Z',
    favorite: false,
    collectionIds: [],
    sourceLabel: 'Agent generated',
    usedByVevavies: [],
    downloadable: true,
    exportToken: `export-${name}`,
    ...change,
  };
}

/** A material library behind the fake bridge that lists, and carries out what it is told. */
export class LivingLibrary {
  items: MaterialLibraryItem[];
  private readonly desktop: FakeAmbrelDesktop;
  /**
   * What was deleted is kept here whole, so that a restore can bring it back with its collections
   * and its favorite mark.
   */
  private readonly removed: MaterialLibraryItem[] = [];
  private readonly collections: MaterialLibraryCollection[] = [];

  constructor(desktop: FakeAmbrelDesktop, snapshot: AppSnapshot, items: MaterialLibraryItem[]) {
    this.desktop = desktop;
    this.items = items;
    this.answerLists();
    this.answerChanges();
    this.answerConversations(snapshot);
  }

  answerLists(): void {
    // `type` is taken out, because the remaining options are repeated in the answer.
    this.desktop.answer('listMaterialLibrary', async ({ type: _, sessionId, ...options }) =>
      this.page(sessionId, options),
    );
  }

  private page(sessionId: string, options: MaterialLibraryOptions): MaterialLibraryPage {
    const { query = '', kind, scopeId, favoriteOnly, collectionId, sort = 'recent', cursor = 0, limit = 40 } = options;
    // An item has to pass every condition that is set. An empty query is part of every name, so it
    // leaves nothing out.
    const found = this.items.filter(
      (item) =>
        item.name.toLowerCase().includes(query.toLowerCase()) &&
        (!kind || item.kind === kind) &&
        (!scopeId || item.scopeId === scopeId) &&
        (!favoriteOnly || item.favorite) &&
        (!collectionId || item.collectionIds.includes(collectionId)),
    );
    // `filter` has made a new array, so sorting in place leaves `items` in its order. The sort
    // 'recent' compares no dates: it is simply the order of `items`.
    if (sort === 'name') found.sort((one, other) => one.name.localeCompare(other.name));
    // With 50 items and a limit of 40, the first page names 40 as `nextCursor`. The second begins
    // there, holds ten items and names none, which marks the end.
    const end = cursor + limit;
    // The options come before the values with defaults, so the answer states the sort, cursor and
    // limit that were really used. Members are counted over all items, not just those found, and
    // the stored count of a collection is replaced.
    return {
      sessionId,
      scopes: [
        { id: 'library-personal', kind: 'personal', name: 'Personal', manageable: true },
        { id: 'library-project', kind: 'project', name: 'Spring tea', manageable: true },
      ],
      ...options,
      favoriteOnly: favoriteOnly || undefined,
      sort,
      cursor,
      limit,
      ...(end < found.length && { nextCursor: end }),
      collections: this.collections.map((collection) => ({
        ...collection,
        memberCount: this.items.filter(({ collectionIds }) => collectionIds.includes(collection.id)).length,
      })),
      items: found.slice(cursor, end),
    };
  }

  private change(assetIds: string[], change: (item: MaterialLibraryItem) => Partial<MaterialLibraryItem>): void {
    // Items that are not named stay the same objects; the named ones become new objects with the
    // change over them.
    this.items = this.items.map((item) => (assetIds.includes(item.assetId) ? { ...item, ...change(item) } : item));
  }

  private answerChanges(): void {
    const { desktop } = this;
    // Ties the type of the command to its name, so each function below gets the right fields. The
    // answer is given after the change is done, so a listing that follows it sees the new state.
    const on = <Type extends Parameters<typeof desktop.answerCommand>[0]>(
      type: Type,
      carryOut: (command: RuntimeCommandOf<Type>) => void,
    ) =>
      desktop.answerCommand(type, (command) => {
        carryOut(command as RuntimeCommandOf<Type>);
        return runtimeCommandCompleted(type);
      });
    on('material.library.favorite.set', ({ assetId, favorite }) => this.change([assetId], () => ({ favorite })));
    on('material.library.delete', ({ assetId }) => {
      // Must come before the next line, which takes the item out of `items`.
      this.removed.push(...this.items.filter((item) => item.assetId === assetId));
      this.items = this.items.filter((item) => item.assetId !== assetId);
    });
    on('material.library.restore', ({ assetId }) => {
      // Restored items go to the front, so they are the first under the sort 'recent'.
      this.items = [...this.removed.filter((item) => item.assetId === assetId), ...this.items];
    });
    on('material.library.collection.create', ({ scopeId, name }) => {
      // The id comes from the name. The 0 is only a start, since a listing counts the members
      // anew.
      this.collections.push({ id: `collection-${name}`, scopeId, name, memberCount: 0, manageable: true });
    });
    on('material.library.collection.members.add', ({ collectionId, assetIds }) =>
      this.change(assetIds, ({ collectionIds }) => ({ collectionIds: [...collectionIds, collectionId] })),
    );
    on('material.library.collection.members.remove', ({ collectionId, assetIds }) =>
      this.change(assetIds, ({ collectionIds }) => ({
        collectionIds: collectionIds.filter((id) => id !== collectionId),
      })),
    );
    on('material.library.projectMany', ({ versionIds }) => {
      const usedByVevavies = [{ vevaviId: 'vevavi-1', title: 'Three places' }];
      // The command names versions while `change` looks for assets, so the items are found first.
      // Their earlier usage is replaced by the one canvas.
      const placed = this.items.filter(({ versionId }) => versionIds.includes(versionId));
      this.change(
        placed.map(({ assetId }) => assetId),
        () => ({ usedByVevavies }),
      );
    });
  }

  /** The conversation that is opened is the active one from then on. */
  private answerConversations(first: AppSnapshot): void {
    const { desktop } = this;
    // Both commands below read and replace this one variable, so a created conversation is still
    // known when another is opened later.
    let snapshot = first;
    const open = async (sessionId: string) => {
      // The user may do something else before the runtime has heard.
      await new Promise((resolve) => setTimeout(resolve));
      const session = snapshot.sessions.find(({ id }) => id === sessionId)!;
      // The active session supplies the fields that a listed session lacks, and the listed one
      // lies over it. Runs, timeline and messages are emptied, or those of the previous
      // conversation would show.
      const activeSession = { ...snapshot.activeSession!, ...session, runs: [], timeline: [], messages: [] };
      snapshot = { ...snapshot, activeSessionId: sessionId, activeSession };
      desktop.push({ type: 'snapshot.changed', snapshot });
      return { sessionId };
    };
    desktop.answerCommand('session.create', async (command) => {
      const { title = '' } = command as RuntimeCommandOf<'session.create'>;
      const agentDefinition = { id: 'material-library-agent', version: '1.0.0' };
      // A copy of the first session in the list with its own id, title and agent, so the snapshot
      // needs at least one session.
      const created = { ...snapshot.sessions[0]!, id: 'session-library', title, agentDefinition };
      // The new session has to be in the list before `open` is called, because `open` looks it up
      // there.
      snapshot = { ...snapshot, sessions: [...snapshot.sessions, created] };
      return runtimeCommandCompleted(command.type, await open(created.id));
    });
    desktop.answerCommand('session.setActive', async (command) =>
      runtimeCommandCompleted(command.type, await open((command as RuntimeCommandOf<'session.setActive'>).sessionId)),
    );
  }
}
