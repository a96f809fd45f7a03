/*
 * Shows a button with the size of the selection and, on a click, groups the selected cards. The
 * selection comes from the view's state and the nodes from the active canvas; canBeGrouped weighs
 * one against the other. While a selection modifier key is held the button stays mounted but is
 * see-through and lets clicks pass to the card below.
 */
import { useKeyPress } from '@xyflow/react';
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useActiveVevavi } from '../../app/replica/use-workspace.js';
import { Icon } from '../../app/ui/icon.js';
import { useWork } from '../../app/ui/use-work.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { selectionModifierKeys } from '../flow/vevavi-flow-view.js';
import { canBeGrouped, groupCards } from '../workspace/group-cards.js';

/** Offers to make a group of the selection, where that is possible. */
export function GroupButton({ context }: { context: VevaviContext }): ReactNode {
  const { t, formatNumber } = useLocale();
  const selectedNodeIds = useVevaviView((state) => state.selectedNodeIds);
  const isOffered = useActiveVevavi(({ nodes }) => canBeGrouped(selectedNodeIds, nodes));
  // Whoever marks one card after the other may want the one that lies under the button.
  const isMarking = useKeyPress(selectionModifierKeys);
  // A click while the last grouping still runs is dropped; the button itself is not disabled.
  const [isGrouping, work] = useWork();
  // This return has to stay below the hooks, which React needs in the same order on each draw.
  if (!isOffered) return null;
  return (
    <button
      type="button"
      className="btn stage__group"
      style={isMarking ? { opacity: 0, pointerEvents: 'none' } : undefined}
      data-diagnostic-action="group"
      onClick={() => isGrouping || void work(() => groupCards(context, selectedNodeIds))}
    >
      <Icon name="collection" />
      {t('vevavi.createGroup')}
      <span className="count">{formatNumber(selectedNodeIds.length)}</span>
    </button>
  );
}
