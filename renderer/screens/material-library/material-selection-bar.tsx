import { type ReactNode, useState } from 'react';
import type { MaterialLibraryCollection, MaterialLibraryItem } from '../../../shared/contracts/assets.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { IconButton } from '../../app/ui/icon-button.js';

/** What can be done with all selected materials at once. */
export function MaterialSelectionBar({
  items,
  collections,
  adding,
  busy,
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
  onPut(): void;
  onFavorite(): void;
  onAddTo(collection: MaterialLibraryCollection): void;
  /** Without those of a library that is read only. */
  onRemove(items: MaterialLibraryItem[]): void;
  onClear(): void;
}): ReactNode {
  const { t } = useLocale();
  const [chosenId, setChosenId] = useState('');
  // A collection holds materials of its own library alone.
  const fitting = collections.filter(
    (collection) => collection.manageable && items.some(({ scopeId }) => scopeId === collection.scopeId),
  );
  const chosen = fitting.find(({ id }) => id === chosenId);
  const removable = items.filter(({ deletable }) => deletable);
  return (
    <div className="selection-bar bar" role="toolbar" aria-label={t('material.batchActions')}>
      <span>{t('material.selectedCount', { count: items.length })}</span>
      <button type="button" className="btn btn--small btn--solid" disabled={adding} onClick={onPut}>
        {t(adding ? 'material.adding' : 'material.putOnVevavi')}
      </button>
      <button type="button" className="btn btn--small" disabled={busy} onClick={onFavorite}>
        {t('material.favorites')}
      </button>
      <span className="bar__rule" />
      <select
        className="select btn btn--small"
        aria-label={t('material.chooseCollection')}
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
        label={t(removable.length > 0 ? 'material.removeFromLibrary' : 'material.readOnlyLibrary')}
        disabled={busy || removable.length === 0}
        onClick={() => onRemove(removable)}
      />
      <IconButton icon="close" label={t('material.clearSelection')} onClick={onClear} />
    </div>
  );
}
