import { memo, type ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useNamedNodes } from '../../app/replica/use-named-nodes.js';
import { useVevaviView } from '../../vevavi/context/window-parts.js';

/** Below the last answer, when what it speaks of came out of sight and is on the canvas: undo may have taken it away. */
export const ShowResults = memo(function ShowResults(): ReactNode {
  const { t } = useLocale();
  const unseen = useVevaviView(({ unseenResults }) => unseenResults);
  const told = useVevaviView(({ unseenWork }) => unseenWork?.nodeIds);
  const nodes = useNamedNodes();
  const isUnseen = (id: string) => unseen?.nodeIds.includes(id);
  // A notice over the canvas may lead there already.
  if (!unseen || told?.some(isUnseen) || !nodes.some(({ id }) => isUnseen(id))) return null;
  return (
    <li>
      <button type="button" className="btn btn--small btn--line" onClick={unseen.show}>
        {t('agent.run.showResults')}
      </button>
    </li>
  );
});
