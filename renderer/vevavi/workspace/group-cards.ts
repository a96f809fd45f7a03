import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { claimFocus } from '../../app/ui/claim-focus.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { nodeElement } from '../flow/stage-elements.js';
import { createGroup } from './vevavi-edits.js';

/** Groups do not nest, and a card lies in one group at most. */
export function canBeGrouped(nodeIds: string[], nodes: VevaviNode[]): boolean {
  if (nodeIds.length < 2) return false;
  const free = new Set(nodes.filter(({ kind, groupId }) => kind !== 'group' && !groupId).map(({ id }) => id));
  return nodeIds.every((id) => free.has(id));
}

/** Makes a group of these cards, and goes on there. */
export async function groupCards(context: VevaviContext, nodeIds: string[]): Promise<void> {
  if (!(await createGroup(context, nodeIds))) return;
  context.view.selectNodes([]);
  const { groupId = '' } = context.conversation?.nodes.find(({ id }) => id === nodeIds[0]) ?? {};
  // What was pressed has gone with the selection, and the keyboard would be nowhere.
  claimFocus(() => nodeElement(groupId));
}
