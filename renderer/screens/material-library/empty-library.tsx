/*
 * Puts one message in the place of an empty list, chosen by what the page was narrowed to.
 */
import type { ReactNode } from 'react';
import type { MaterialLibraryPage } from '../../../shared/contracts/assets.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { EmptyPlace } from '../../app/ui/empty-place.js';
import { conditionCount } from './material-filter-options.js';

/** Says why there is nothing, and what would be here. */
export function EmptyLibrary({ page }: { page: MaterialLibraryPage }): ReactNode {
  const { t } = useLocale();
  return (
    <EmptyPlace>
      <p role="status">{t(reason(page))}</p>
    </EmptyPlace>
  );
}

/**
 * The first match wins: with conditions set inside a collection, the message is about the search
 * and not the collection.
 */
function reason(page: MaterialLibraryPage): MessageKey {
  if (conditionCount(page) > 0) return 'material.empty.search';
  if (page.collectionId) return 'material.empty.collection';
  if (page.favoriteOnly) return 'material.empty.favorites';
  // A scope that is not in the list gives undefined and ends at the general message.
  const scope = page.scopes.find(({ id }) => id === page.scopeId);
  return scope?.kind === 'personal' ? 'material.empty.personal' : 'material.empty.library';
}
