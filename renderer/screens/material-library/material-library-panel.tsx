/*
 * Shows one page of the library and turns what the user does there into calls on the library. The
 * page comes in from above and is not changed here: changes of the view go out through `query`,
 * while most changes to materials and collections go through `work`, whose `busy` is handed to the
 * parts that offer them. The selection is built on the items of the page and reported to the
 * library after each render, so that code outside the panel can read it and add to it. Forms, the
 * open menu and the materials being dragged are state of the panel alone.
 */
import './material-library.css';
import { type DragEvent, type ReactNode, useEffect, useState } from 'react';
import type {
  MaterialLibraryItem,
  MaterialLibraryOptions,
  MaterialLibraryPage,
} from '../../../shared/contracts/assets.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon, WorkingMark } from '../../app/ui/icon.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { isModalLayerOpen, PresenceLayer } from '../../app/ui/presence-layer.js';
import { useEscapeKey } from '../../app/ui/use-outside-dismiss.js';
import { materialVersionsData, materialVersionsType } from '../../vevavi/context/material-drag.js';
import { useMaterialLibraryState, useWindowParts } from '../../vevavi/context/window-parts.js';
import { EmptyLibrary } from './empty-library.js';
import { MaterialCollectionForm } from './material-collection-form.js';
import { conditionCount, isSearched, noSearch } from './material-filter-options.js';
import { MaterialGrid } from './material-grid.js';
import type { MaterialAction } from './material-library-item-card.js';
import { materialItemKey, membersFor } from './material-library-page.js';
import { MaterialMenu, type OpenMaterialMenu } from './material-menu.js';
import { MaterialSearchForm } from './material-search-form.js';
import { MaterialSelectionBar } from './material-selection-bar.js';
import { MaterialSources } from './material-sources.js';
import { useKeysInViewer } from './use-keys-in-viewer.js';
import { useKeysOfLibrary } from './use-keys-of-library.js';
import { addingSelection, type LibraryWork, useLibraryWork } from './use-library-work.js';
import { useMaterialSelection } from './use-material-selection.js';
import { useLibraryNames } from './use-scope-name.js';

/** The material library, in the place of the canvas. */
export function MaterialLibraryPanel({ page }: { page: MaterialLibraryPage }): ReactNode {
  const { t } = useLocale();
  const { library } = useWindowParts();
  const importingCount = useMaterialLibraryState((state) => state.importingCount);
  const selection = useMaterialSelection(page.items);
  // It runs after each render, as it has no list of dependencies. The callback closes over the
  // selection of that render, so with a fixed list it would add the others to an outdated
  // selection and drop what was selected since.
  useEffect(() =>
    library.noteSelection(selection.items, (others) => selection.selectAll([...selection.items, ...others])),
  );
  // Kept apart from the effect above because it must act only when the panel goes or gets another
  // library: the selection is then reported as empty, so nothing stays noted for a panel that is
  // gone.
  useEffect(() => () => library.noteSelection([]), [library]);
  const work = useLibraryWork(library, selection);
  useKeysInViewer(page.items, library);
  useKeysOfLibrary({
    // The arrow function is needed: `selectWholeView` is a constant declared further down, and
    // reading it here during the render would throw.
    selectAll: () => void selectWholeView(),
    removeSelected() {
      // Read-only materials are left out instead of blocking the key. Of Ada, Bo and Di with Bo
      // not deletable, Ada and Di are removed.
      const removable = selection.items.filter(({ deletable }) => deletable);
      if (removable.length > 0 && !work.busy) void work.remove(removable);
    },
    undoRemoval() {
      if (!work.busy) void work.undoRemoval();
    },
  });
  // Reads on, one page after the other, until there is no next cursor, and only then selects. What
  // `loadMore` resolves with must hold all that was read so far, since the items of the last
  // answer are the ones selected. If an answer is undefined, the loop ends and the selection stays
  // as it was.
  const selectWholeView = async () => {
    let read: MaterialLibraryPage | undefined = page;
    while (read?.nextCursor !== undefined) read = await library.loadMore();
    if (read) selection.selectAll(read.items);
  };
  // At most one form is opened by hand at a time. The search form can be in sight without it, as
  // long as a search holds.
  const [form, setForm] = useState<'search' | 'collection'>();
  // Kept here and not in the form, so that a name half written is still there when the form is
  // closed and opened again. Only a successful creation empties it.
  const [collectionName, setCollectionName] = useState('');
  const [menu, setMenu] = useState<OpenMaterialMenu>();
  // The materials under way in a drag. Browsers hide the data of a drag until the drop, so the
  // sources learn from here what is coming and whether they can take it.
  const [carried, setCarried] = useState<readonly MaterialLibraryItem[]>([]);
  const libraryNames = useLibraryNames(page);
  const conditions = conditionCount(page);
  // A search that holds is in sight, or most materials would seem to be lost.
  const isSearching = form === 'search' || isSearched(page);

  const query = (change: MaterialLibraryOptions) => void library.changeView(change);
  // Closing the form is not enough while a search holds, as that keeps it in sight. Without a
  // search nothing is asked for, so an unused form closes without another read.
  const endSearch = () => {
    setForm(undefined);
    if (isSearched(page)) query(noSearch);
  };
  useEscapeKey((event) => {
    // The menu closes by itself, and so does whatever lies above the library.
    if (event.defaultPrevented || menu || isModalLayerOpen()) return;
    // Each press takes back one thing, the latest kind of work first. With the collection form
    // open, two materials selected and a search in force, it takes three presses to undo them all.
    if (form === 'collection') setForm(undefined);
    else if (selection.items.length > 0) selection.clear();
    else if (isSearching) endSearch();
  });

  // Creating and filling the collection are one piece of work, so `busy` covers both and no other
  // action gets in between.
  const createCollection = async (scopeId: string, name: string) => {
    const collection = await work.run(async () => {
      const created = await library.createCollection(scopeId, name);
      // Who has selected materials makes the collection for them.
      const members = created ? membersFor(created, selection.items) : [];
      // Not every selected material need fit: the new collection takes those its own library
      // lists. If none is left, no command is sent and the collection starts empty.
      if (created && members.length > 0) await library.addToCollection(created.id, members);
      return created;
    });
    // Without a collection the form stays open with the name in it, ready for another try.
    if (!collection) return;
    setCollectionName('');
    setForm(undefined);
    // Leads to the new collection in its own library. The favourites filter is taken off along
    // with that, as it could hide the members just added.
    query({ scopeId: collection.scopeId, collectionId: collection.id, favoriteOnly: undefined });
  };
  // Cards name themselves by their index in `page.items`, which a range selection needs as well.
  // An index that no longer has an item is ignored.
  const act = (index: number, action: MaterialAction) => {
    const item = page.items[index];
    if (!item) return;
    switch (action.type) {
      case 'select':
        return selection.select(index, action.extend);
      case 'open':
        return library.openItem(item);
      case 'put':
        return void work.putOnVevavi([item]);
      case 'favorite':
        // On a card this is a switch: a favourite stops being one. The selection bar, in contrast,
        // only ever sets it, so a mixed selection ends up the same.
        return void work.run(() => library.setFavorite([item], !item.favorite));
      case 'menu':
        // A second press on the same card closes its menu again; a press on another card moves the
        // menu there.
        return setMenu(menu?.item === item ? undefined : { item, place: action.place });
      case 'drag': {
        // With Bo and Di selected, dragging Di takes both along, but dragging Ed takes Ed alone
        // and leaves the selection as it is.
        const items = selection.has(item) ? selection.items : [item];
        setCarried(items);
        return carry(action.data, items);
      }
    }
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: files may be dropped anywhere in it.
    <div
      className="library artifact-library-panel"
      onDragEnd={() => setCarried([])}
      onDragEnter={letFilesDrop}
      onDragOver={letFilesDrop}
      onDrop={(event) => {
        // Dragged materials carry no files, so their drop ends here without effect and is left to
        // the element that took it.
        const files = [...event.dataTransfer.files];
        if (files.length === 0) return;
        // Otherwise the browser would go to the dropped file and leave the app.
        event.preventDefault();
        void library.importAssets(files);
      }}
    >
      <div className="library__sources">
        <div className="library__actions" role="toolbar" aria-label={t('material.actions')}>
          <button
            type="button"
            className="btn btn--line"
            disabled={importingCount > 0}
            onClick={() => {
              // Closes a form opened by hand; a search that holds stays in sight and in force
              // during the import.
              setForm(undefined);
              void library.importAssets();
            }}
          >
            <Icon name="import" />
            {t('material.import')}
          </button>
          <IconButton
            icon="search"
            label={conditions > 0 ? t('material.searchWithConditions', { count: conditions }) : t('common.search')}
            title={t('common.search')}
            className={conditions > 0 ? 'has-value' : ''}
            data-diagnostic-action="search-materials"
            aria-expanded={isSearching}
            onClick={() => (isSearching ? endSearch() : setForm('search'))}
          />
        </div>
        <MaterialSources
          page={page}
          isNaming={form === 'collection'}
          onQuery={query}
          onNewCollection={() => setForm(form === 'collection' ? undefined : 'collection')}
          carried={carried}
          onCollect={(collection, items) => void work.run(() => library.addToCollection(collection.id, items))}
        />
      </div>

      <section className="library__content" aria-label={t('material.content')}>
        {isSearching && <MaterialSearchForm page={page} autoFocus={form === 'search'} onQuery={query} />}
        {form === 'collection' && (
          <MaterialCollectionForm
            page={page}
            selected={selection.items}
            written={collectionName}
            busy={work.busy}
            onWrite={setCollectionName}
            onCreate={(scopeId, name) => void createCollection(scopeId, name)}
            onCancel={() => setForm(undefined)}
          />
        )}
        {importingCount > 0 && (
          <p className="library__importing" role="status">
            <WorkingMark />
            {t('material.importing', { count: importingCount })}
          </p>
        )}
        {page.items.length === 0 ? (
          <EmptyLibrary page={page} />
        ) : (
          <MaterialGrid
            page={page}
            adding={work.adding}
            busy={work.busy}
            menuKey={menu && materialItemKey(menu.item)}
            isSelected={selection.has}
            onAct={act}
            onLoadMore={library.loadMore}
            onLook={library.lookAt}
          />
        )}
      </section>

      {selection.items.length > 0 && (
        <MaterialSelectionBar
          items={selection.items}
          collections={page.collections}
          adding={work.adding === addingSelection}
          busy={work.busy}
          libraryNames={(items) => libraryNames(items.map(({ scopeId }) => scopeId))}
          onPut={() => void work.putOnVevavi(selection.items)}
          onFavorite={(items) => void work.run(() => library.setFavorite(items, true))}
          onAddTo={(collection) => {
            // Narrowed to what the collection can take before the work starts. The selection is
            // cleared only if adding succeeded, so after a failure the same materials can be tried
            // again.
            const members = membersFor(collection, selection.items);
            void work.run(async () => (await library.addToCollection(collection.id, members)) && selection.clear());
          }}
          onRemove={(removable) => void work.remove(removable)}
          onClear={selection.clear}
        />
      )}
      <RemovedNotice work={work} libraryNames={libraryNames} />
      <PresenceLayer value={work.removed ? undefined : work.placed}>
        {({ length: count }) => (
          <div className="notice library__notice" role="status">
            <Icon name="check" />
            <p>{t('material.placed', { count })}</p>
          </div>
        )}
      </PresenceLayer>
      <PresenceLayer value={menu}>
        {(shown, phase) => (
          <MaterialMenu
            menu={shown}
            phase={phase}
            busy={work.busy}
            libraryName={libraryNames([shown.item.scopeId])[0]}
            onTakeFromCollection={
              page.collectionId !== undefined && shown.item.collectionIds.includes(page.collectionId)
                ? () => void work.run(() => library.removeFromCollection(page.collectionId!, [shown.item]))
                : undefined
            }
            onSave={() => library.saveItem(shown.item)}
            onRemove={() => void work.remove([shown.item])}
            onClose={() => setMenu(undefined)}
          />
        )}
      </PresenceLayer>
    </div>
  );
}

/** Says where materials are still listed that were just removed, and offers to bring them back. */
function RemovedNotice({
  work,
  libraryNames,
}: {
  work: LibraryWork;
  libraryNames: ReturnType<typeof useLibraryNames>;
}): ReactNode {
  const { t } = useLocale();
  // Gives the names of the other libraries, a general sentence if none of them has a name to show,
  // or false if the materials are nowhere else, in which case no line is drawn. For a material
  // with one other library called Personal, the text names "Personal".
  const remains = (items: readonly MaterialLibraryItem[]) => {
    const scopeIds = items.flatMap(({ otherScopeIds = [] }) => otherScopeIds);
    const library = libraryNames(scopeIds).join(' · ');
    if (library) return t('material.remainsIn', { library });
    return scopeIds.length > 0 && t('material.remainsElsewhere');
  };
  return (
    <PresenceLayer value={work.removed}>
      {(items) => (
        <div className="notice library__notice" role="status">
          <p>
            {items.length === 1
              ? t('material.removed', { name: items[0]!.name })
              : t('material.removedMany', { count: items.length })}
            {remains(items) && <small>{remains(items)}</small>}
          </p>
          <button
            type="button"
            className="btn btn--small btn--line"
            disabled={work.busy}
            onClick={() => void work.undoRemoval()}
          >
            {t('common.undo')}
          </button>
        </div>
      )}
    </PresenceLayer>
  );
}

/**
 * Serves both the enter and the over event, since a browser refuses the drop unless its default is
 * prevented there. Drags without files are passed by, so the panel does not claim materials
 * dragged within it.
 */
function letFilesDrop(event: DragEvent): void {
  if (!event.dataTransfer.types.includes('Files')) return;
  event.preventDefault();
  event.dataTransfer.dropEffect = 'copy';
}

function carry(data: DataTransfer, items: MaterialLibraryItem[]): void {
  data.effectAllowed = 'copy';
  // The same version can be listed in two libraries and so be selected twice; the set sends it
  // once.
  data.setData(materialVersionsType, materialVersionsData([...new Set(items.map(({ versionId }) => versionId))]));
}
