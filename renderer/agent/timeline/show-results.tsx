import { memo, type ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useNamedNodes } from '../../app/replica/use-named-nodes.js';
import { useVevaviView } from '../../vevavi/context/window-parts.js';

/** Leads to what came where the user does not look, as long as some of it is on the canvas: undo may have taken it away. */
export function useWayToUnseen(): (() => void) | undefined {
  const unseen = useVevaviView(({ unseenResults }) => unseenResults);
  const nodes = useNamedNodes();
  return unseen && nodes.some(({ id }) => unseen.nodeIds.includes(id)) ? unseen.show : undefined;
}

/** Below the last answer, when what it speaks of came out of sight. */
export const ShowResults = memo(function ShowResults(): ReactNode {
  const { t } = useLocale();
  const show = useWayToUnseen();
  if (!show) return null;
  return (
    <li>
      <button type="button" className="btn btn--small btn--line" onClick={show}>
        {t('agent.run.showResults')}
      </button>
    </li>
  );
});
