/*
 * Turns what the user does with materials into commands for the active session and keeps the
 * loaded pages in step. Each action passes through `inLibrary`, which gives a fallback answer when
 * there is no session or page. From there it sends a series of commands, one command per material,
 * or one for a whole group. When materials were changed, the library is reloaded before the action
 * answers, also after a partial failure.
 */
import type { MaterialLibraryItem } from '../../../shared/contracts/assets.js';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import type { PageCommand } from '../../../shared/contracts/runtime-commands.js';
import { inChunks } from '../../app/bridge/in-chunks.js';
import type { WorkspaceReplica } from '../../app/replica/workspace-state.js';
import type { MaterialLibrary } from '../../vevavi/context/material-library.js';
import type { LibraryPages } from './library-pages.js';
import { findMaterialCollectionByName } from './material-library-page.js';

type Changes = Pick<
  MaterialLibrary,
  | 'projectMany'
  | 'deleteItems'
  | 'restoreItems'
  | 'setFavorite'
  | 'createCollection'
  | 'addToCollection'
  | 'removeFromCollection'
>;

/** What the user does with materials. Each answers once the library shows what has become of it. */
export function libraryChanges({
  invoke,
  activeSessionId,
  pages,
  reload,
  onPlaced,
}: Pick<WorkspaceReplica, 'invoke' | 'activeSessionId'> & {
  pages: Pick<LibraryPages, 'page' | 'change'>;
  reload(): Promise<unknown>;
  /** Hears of the cards that materials have become. */
  onPlaced(nodeIds: string[]): void;
}): Changes {
  // Sends the commands one after another and stops at the first without an answer. No commands at
  // all count as success, without a reload.
  const change = async (...commands: PageCommand[]): Promise<boolean> => {
    let doneCount = 0;
    for (const command of commands) {
      const done = await invoke(command);
      if (!done) break;
      doneCount += 1;
      // Reported at once for each command, so that a later failure does not lose the cards that
      // have already come.
      if ('nodeIds' in done && done.nodeIds) onPlaced(done.nodeIds);
    }
    // Some of them may have taken effect before one failed.
    if (doneCount > 0) await reload();
    return doneCount === commands.length;
  };
  const inLibrary = <Answer>(act: (sessionId: string) => Promise<Answer>, otherwise: Answer): Promise<Answer> => {
    // Read when the action starts and then kept, so the whole series goes to one session even if
    // another becomes active meanwhile.
    const { current: sessionId } = activeSessionId;
    return sessionId && pages.page ? act(sessionId) : Promise.resolve(otherwise);
  };
  /** Gives those that were changed. `shown` is what has become of one, which the user sees at once. */
  const changeEach = (
    items: readonly MaterialLibraryItem[],
    command: (target: { sessionId: string; scopeId: string; assetId: string }) => PageCommand,
    shown?: (item: MaterialLibraryItem) => MaterialLibraryItem | undefined,
  ): Promise<MaterialLibraryItem[]> =>
    inLibrary<MaterialLibraryItem[]>(async (sessionId) => {
      const changed: MaterialLibraryItem[] = [];
      for (const item of items) {
        const { scopeId, assetId } = item;
        // The rest is left alone after a failure, so the answer is always an unbroken run from the
        // start of `items`.
        if (!(await invoke(command({ sessionId, scopeId, assetId })))) break;
        changed.push(item);
        // Shown before the next command is sent, so a long series does not hold back its first
        // results.
        if (shown) pages.change([item], shown);
      }
      if (changed.length > 0) await reload();
      return changed;
    }, []);
  const changeMembers = (
    type: `material.library.collection.members.${'add' | 'remove'}`,
    collectionId: string,
    items: readonly MaterialLibraryItem[],
  ): Promise<boolean> =>
    inLibrary(async (sessionId) => {
      const assetIds = items.map(({ assetId }) => assetId);
      // One command covers the whole group, so on failure no item is touched and there is nothing
      // to reload.
      if (!(await invoke({ type, sessionId, collectionId, assetIds }))) return false;
      pages.change(items, (item) => {
        // The id is taken out before it is added, so it cannot appear twice: adding a to [a, b]
        // gives [b, a].
        const others = item.collectionIds.filter((id) => id !== collectionId);
        return { ...item, collectionIds: type.endsWith('add') ? [...others, collectionId] : others };
      });
      await reload();
      return true;
    }, false);
  return {
    // Splits the versions to respect the limit for one command. Each part carries the same
    // position, and the key is left out when there is none.
    projectMany: (items, position) =>
      inLibrary(
        (sessionId) =>
          change(
            ...inChunks(
              items.map(({ versionId }) => versionId),
              commandLimits.libraryVersions,
            ).map((versionIds) => ({
              type: 'material.library.projectMany' as const,
              sessionId,
              versionIds,
              ...(position && { position }),
            })),
          ),
        false,
      ),
    // Nothing has become of a deleted material, hence undefined as its new state.
    deleteItems: (items) =>
      changeEach(
        items,
        (target) => ({ type: 'material.library.delete', ...target }),
        () => undefined,
      ),
    // Nothing is shown ahead here; restored materials appear with the reload.
    restoreItems: (items) => changeEach(items, (target) => ({ type: 'material.library.restore', ...target })),
    setFavorite: async (items, favorite) => {
      const changed = await changeEach(
        items,
        (target) => ({ type: 'material.library.favorite.set', ...target, favorite }),
        (item) => ({ ...item, favorite }),
      );
      // A shorter list means that a command failed, or that there was no session or page.
      return changed.length === items.length;
    },

    createCollection: (scopeId, name) =>
      inLibrary(async (sessionId) => {
        // A function and not a value, because the second call must look at the page as it is after
        // the reload.
        const find = () => findMaterialCollectionByName(pages.page?.collections ?? [], scopeId, name);
        const known = find();
        const command = { type: 'material.library.collection.create', sessionId, scopeId, name } as const;
        // The command is sent for a known collection too, but the list already has it, so no
        // reload is needed.
        if (known) return (await invoke(command)) ? known : undefined;
        // Still undefined when the reloaded page does not list the new collection.
        return (await change(command)) ? find() : undefined;
      }, undefined),
    addToCollection: (collectionId, items) =>
      changeMembers('material.library.collection.members.add', collectionId, items),
    removeFromCollection: (collectionId, items) =>
      changeMembers('material.library.collection.members.remove', collectionId, items),
  };
}
