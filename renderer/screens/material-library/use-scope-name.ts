import type { MaterialLibraryPage, MaterialLibraryScope } from '../../../shared/contracts/assets.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { shownProjectName } from '../../app/locale/sample-names.js';

/** The personal library is named in the language of the page, that of a project after the project. */
export function useScopeName(): (scope: MaterialLibraryScope) => string {
  const { t } = useLocale();
  return ({ kind, name }) => (kind === 'personal' ? t('common.personal') : shownProjectName(name, t));
}

/** Names the libraries with these ids that the page offers. */
export function useLibraryNames({
  scopes,
}: Pick<MaterialLibraryPage, 'scopes'>): (scopeIds: readonly string[]) => string[] {
  const scopeName = useScopeName();
  return (scopeIds) => scopes.filter(({ id }) => scopeIds.includes(id)).map(scopeName);
}
