import type { ReactNode } from 'react';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useActiveVevavi } from '../../app/replica/use-workspace.js';
import { claimFocus } from '../../app/ui/claim-focus.js';
import { Icon } from '../../app/ui/icon.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { nodeElement } from '../flow/stage-elements.js';

/** Offers to make a group of the selection, where that is possible. */
export function GroupButton({
  context,
  onCreateGroup,
}: {
  context: VevaviContext;
  onCreateGroup(context: VevaviContext, nodeIds: string[]): Promise<boolean>;
}): ReactNode {
  const { t, formatNumber } = useLocale();
  const selectedNodeIds = useVevaviView((state) => state.selectedNodeIds);
  const isOffered = useActiveVevavi(({ nodes }) => canBeGrouped(selectedNodeIds, nodes));
  if (!isOffered) return null;
  const create = async () => {
    if (!(await onCreateGroup(context, selectedNodeIds))) return;
    context.view.selectNodes([]);
    const { groupId = '' } = context.conversation?.nodes.find(({ id }) => id === selectedNodeIds[0]) ?? {};
    // The button has gone with the selection, and the keyboard would be nowhere.
    claimFocus(() => nodeElement(groupId));
  };
  return (
    <button type="button" className="btn stage__group" data-diagnostic-action="group" onClick={create}>
      <Icon name="collection" />
      {t('vevavi.createGroup')}
      <span className="count">{formatNumber(selectedNodeIds.length)}</span>
    </button>
  );
}

/** Groups do not nest, and a card lies in one group at most. */
export function canBeGrouped(nodeIds: string[], nodes: VevaviNode[]): boolean {
  if (nodeIds.length < 2) return false;
  const free = new Set(nodes.filter(({ kind, groupId }) => kind !== 'group' && !groupId).map(({ id }) => id));
  return nodeIds.every((id) => free.has(id));
}
