import type { MaterialLibraryItem } from '../../../shared/contracts/assets.js';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import type { RuntimeCommand } from '../../../shared/contracts/runtime-commands.js';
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
}: Pick<WorkspaceReplica, 'invoke' | 'activeSessionId'> & {
  pages: Pick<LibraryPages, 'page'>;
  reload(): Promise<unknown>;
}): Changes {
  const change = async (...commands: RuntimeCommand[]): Promise<boolean> => {
    let doneCount = 0;
    while (doneCount < commands.length && (await invoke(commands[doneCount]!))) doneCount += 1;
    // Some of them may have taken effect before one failed.
    if (doneCount > 0) await reload();
    return doneCount === commands.length;
  };
  const inLibrary = <Answer>(act: (sessionId: string) => Promise<Answer>, otherwise: Answer): Promise<Answer> => {
    const { current: sessionId } = activeSessionId;
    return sessionId && pages.page ? act(sessionId) : Promise.resolve(otherwise);
  };
  const changeEach = (
    type: 'material.library.delete' | 'material.library.restore',
    items: readonly MaterialLibraryItem[],
  ): Promise<MaterialLibraryItem[]> =>
    inLibrary<MaterialLibraryItem[]>(async (sessionId) => {
      const changed: MaterialLibraryItem[] = [];
      for (const item of items) {
        const { scopeId, assetId } = item;
        if (!(await invoke({ type, sessionId, scopeId, assetId }))) break;
        changed.push(item);
      }
      if (changed.length > 0) await reload();
      return changed;
    }, []);
  return {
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
    deleteItems: (items) => changeEach('material.library.delete', items),
    restoreItems: (items) => changeEach('material.library.restore', items),
    setFavorite: (items, favorite) =>
      inLibrary(
        (sessionId) =>
          change(
            ...items.map(({ scopeId, assetId }) => ({
              type: 'material.library.favorite.set' as const,
              sessionId,
              scopeId,
              assetId,
              favorite,
            })),
          ),
        false,
      ),

    createCollection: (scopeId, name) =>
      inLibrary(async (sessionId) => {
        const find = () => findMaterialCollectionByName(pages.page?.collections ?? [], scopeId, name);
        const known = find();
        const command = { type: 'material.library.collection.create', sessionId, scopeId, name } as const;
        if (known) return (await invoke(command)) ? known : undefined;
        return (await change(command)) ? find() : undefined;
      }, undefined),
    addToCollection: (collectionId, items) =>
      inLibrary((sessionId) => {
        const assetIds = items.map(({ assetId }) => assetId);
        return change({ type: 'material.library.collection.members.add', sessionId, collectionId, assetIds });
      }, false),
    removeFromCollection: (collectionId, items) =>
      inLibrary((sessionId) => {
        const assetIds = items.map(({ assetId }) => assetId);
        return change({ type: 'material.library.collection.members.remove', sessionId, collectionId, assetIds });
      }, false),
  };
}
