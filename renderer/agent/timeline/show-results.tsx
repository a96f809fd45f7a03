import { memo, type ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useVevaviView } from '../../vevavi/context/window-parts.js';

/** Below the last answer, when what it speaks of came where the user does not look. */
export const ShowResults = memo(function ShowResults(): ReactNode {
  const { t } = useLocale();
  const show = useVevaviView(({ unseenResults }) => unseenResults?.show);
  if (!show) return null;
  return (
    <li>
      <button type="button" className="btn btn--small btn--line" onClick={show}>
        {t('agent.run.showResults')}
      </button>
    </li>
  );
});
