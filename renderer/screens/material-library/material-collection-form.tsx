import { type ReactNode, useState } from 'react';
import type { MaterialLibraryItem, MaterialLibraryPage } from '../../../shared/contracts/assets.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useReturnedFocus } from '../../app/ui/use-returned-focus.js';
import { useScopeName } from './use-scope-name.js';

const longestName = 80;

export function MaterialCollectionForm({
  page,
  selected,
  written,
  busy,
  onWrite,
  onCreate,
  onCancel,
}: {
  page: MaterialLibraryPage;
  /** The materials that will belong to the collection, if it is one of their library. */
  selected: readonly MaterialLibraryItem[];
  /** The name as far as it is written. It is kept when the user closes the form and comes back. */
  written: string;
  busy: boolean;
  onWrite(name: string): void;
  onCreate(scopeId: string, name: string): void;
  onCancel(): void;
}): ReactNode {
  const { t } = useLocale();
  useReturnedFocus(true);
  const scopeName = useScopeName();
  const libraries = page.scopes.filter(({ manageable }) => manageable);
  // What the user looks at is what they want to collect.
  const [chosenId, setChosenId] = useState((selected[0] ?? page).scopeId ?? page.items[0]?.scopeId);
  const scopeId = (libraries.find(({ id }) => id === chosenId) ?? libraries[0])?.id;
  const name = written.trim();
  return (
    <form
      className="library__new-collection"
      aria-label={t('material.newCollection')}
      onSubmit={(event) => {
        event.preventDefault();
        if (scopeId && name && !busy) onCreate(scopeId, name);
      }}
    >
      <select
        className="input"
        aria-label={t('material.collectionScope')}
        value={scopeId ?? ''}
        onChange={(event) => setChosenId(event.currentTarget.value)}
      >
        {libraries.map((scope) => (
          <option key={scope.id} value={scope.id}>
            {scopeName(scope)}
          </option>
        ))}
      </select>
      <input
        className="input"
        // biome-ignore lint/a11y/noAutofocus: who wants a new collection has to name it.
        autoFocus
        aria-label={t('material.collectionNamePlaceholder')}
        placeholder={t('material.collectionNamePlaceholder')}
        maxLength={longestName}
        value={written}
        onChange={(event) => onWrite(event.currentTarget.value)}
      />
      <button type="submit" className="btn btn--line" disabled={busy || !scopeId || !name}>
        {t('common.create')}
      </button>
      <button type="button" className="btn" onClick={onCancel}>
        {t('common.cancel')}
      </button>
    </form>
  );
}
