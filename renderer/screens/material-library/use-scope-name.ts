import type { MaterialLibraryScope } from '../../../shared/contracts/assets.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { shownProjectName } from '../../app/locale/sample-names.js';

/** The personal library is named in the language of the page, that of a project after the project. */
export function useScopeName(): (scope: MaterialLibraryScope) => string {
  const { t } = useLocale();
  return ({ kind, name }) => (kind === 'personal' ? t('common.personal') : shownProjectName(name, t));
}
