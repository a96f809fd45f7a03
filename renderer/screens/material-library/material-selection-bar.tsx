/*
 * Shows the toolbar for the selected materials and works out which of its actions are possible.
 * From the items it derives the collections that could take some of them and the items that may be
 * changed, and the buttons are enabled accordingly. The actions themselves run in the callbacks;
 * the bar's own state is the collection picked in the list. When the bar unmounts, it passes the
 * focus back to the sheet.
 */
import { type ReactNode, useEffect, useState } from 'react';
import type { MaterialLibraryCollection, MaterialLibraryItem } from '../../../shared/contracts/assets.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { claimFocus } from '../../app/ui/claim-focus.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { membersFor } from './material-library-page.js';

/** What can be done with all selected materials at once. */
export function MaterialSelectionBar({
  items,
  collections,
  adding,
  busy,
  libraryNames,
  onPut,
  onFavorite,
  onAddTo,
  onRemove,
  onClear,
}: {
  items: MaterialLibraryItem[];
  collections: MaterialLibraryCollection[];
  adding: boolean;
  busy: boolean;
  /** Names the libraries of these materials. */
  libraryNames(items: readonly MaterialLibraryItem[]): string[];
  onPut(): void;
  /** Stars the materials; absent where the library is read only, as are those below. */
  onFavorite(items: MaterialLibraryItem[]): void;
  /**
   * Gets the collection alone, so the owner has to work out which items go in, whereas onFavorite
   * and onRemove are handed their items.
   */
  onAddTo(collection: MaterialLibraryCollection): void;
  onRemove(items: MaterialLibraryItem[]): void;
  onClear(): void;
}): ReactNode {
  const { t } = useLocale();
  // An id is kept instead of the collection, so that its current data is looked up on each render.
  // The empty string belongs to the placeholder option.
  const [chosenId, setChosenId] = useState('');
  // Nothing happens on mount; the returned function runs on unmount, when a focused button would
  // vanish together with the bar.
  useEffect(() => () => void claimFocus(findPlaceOnSheet), []);
  const fitting = collections.filter((collection) => membersFor(collection, items).length > 0);
  // When the selection changes and the picked collection no longer fits, this is undefined: the
  // list falls back to its placeholder and the add button is disabled, with no state to reset.
  const chosen = fitting.find(({ id }) => id === chosenId);
  // With five items selected of which two are deletable, starring and removing get those two,
  // while the count shown stays five.
  const changeable = items.filter(({ deletable }) => deletable);
  const isReadOnly = changeable.length === 0;
  const reason = isReadOnly ? t('material.readOnlyLibrary') : undefined;
  // Two names are enough to choose the wording: a single library is named in the text, and a
  // second one switches to the general phrase.
  const [library = '', another] = libraryNames(changeable);
  const removal = another ? t('material.removeFromLibraries') : t('material.removeFromLibrary', { library });
  return (
    <div className="selection-bar bar" role="toolbar" aria-label={t('material.batchActions')}>
      <span>{t('material.selectedCount', { count: items.length })}</span>
      <button type="button" className="btn btn--small btn--solid" disabled={adding} onClick={onPut}>
        {t(adding ? 'material.adding' : 'material.putOnVevavi')}
      </button>
      <button
        type="button"
        className="btn btn--small"
        title={reason}
        disabled={busy || isReadOnly}
        onClick={() => onFavorite(changeable)}
      >
        {t('material.favorites')}
      </button>
      <span className="bar__rule" />
      <select
        className="select btn btn--small"
        aria-label={t('material.chooseCollection')}
        title={reason ?? (fitting.length === 0 ? t('material.collectionEmpty') : undefined)}
        disabled={fitting.length === 0}
        value={chosen?.id ?? ''}
        onChange={(event) => setChosenId(event.currentTarget.value)}
      >
        <option value="">{t('material.addToCollection')}</option>
        {fitting.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </select>
      <button
        type="button"
        className="btn btn--small"
        disabled={busy || !chosen}
        onClick={() => chosen && onAddTo(chosen)}
      >
        {t('material.add')}
      </button>
      <span className="bar__rule" />
      <IconButton
        icon="trash"
        label={reason ?? removal}
        disabled={busy || isReadOnly}
        onClick={() => onRemove(changeable)}
      />
      <IconButton icon="close" label={t('material.clearSelection')} onClick={onClear} />
    </div>
  );
}

/** Where the keys go on when the bar has gone with the selection. */
function findPlaceOnSheet(): HTMLElement | null {
  // Takes the first material that can be reached with Tab, or null if the sheet has none.
  return document.querySelector<HTMLElement>('.material__open[tabindex="0"]');
}
