/*
 * Chooses between the panel, a failure with a button to read again, and a waiting message. Both
 * values come from the shared library state, so the screen changes by itself once a read ends.
 */
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon, WorkingMark } from '../../app/ui/icon.js';
import { useMaterialLibraryState, useWindowParts } from '../../vevavi/context/window-parts.js';
import { MaterialLibraryPanel } from './material-library-panel.js';

/** The library as soon as something of it has been read; until then, how that goes. */
export function MaterialLibraryScreen(): ReactNode {
  const { t } = useLocale();
  const { library } = useWindowParts();
  const { page, readFailed } = useMaterialLibraryState(({ materialLibrary, readFailed: failed }) => ({
    page: materialLibrary,
    readFailed: failed,
  }));
  // The page comes before the failure: if a later read fails, what was read before stays in sight
  // and the failure is not shown here.
  if (page) return <MaterialLibraryPanel page={page} />;
  return (
    <div className="library library--opening">
      {readFailed ? (
        <div className="empty">
          <Icon name="warning" />
          <h2>{t('material.error.read')}</h2>
          <button type="button" className="btn btn--line" onClick={() => void library.openMaterialLibraryWorkspace()}>
            {t('material.readAgain')}
          </button>
        </div>
      ) : (
        <p role="status">
          <WorkingMark />
          {t('app.loading.materials')}
        </p>
      )}
    </div>
  );
}
