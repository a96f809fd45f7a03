import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { createGroup } from './vevavi-edits.js';

/** Groups do not nest, and a card lies in one group at most. */
export function canBeGrouped(nodeIds: string[], nodes: VevaviNode[]): boolean {
  if (nodeIds.length < 2) return false;
  const free = new Set(nodes.filter(({ kind, groupId }) => kind !== 'group' && !groupId).map(({ id }) => id));
  return nodeIds.every((id) => free.has(id));
}

/** Makes a group of these cards, and goes on there. */
export async function groupCards(context: VevaviContext, nodeIds: string[]): Promise<void> {
  if (await createGroup(context, nodeIds)) context.view.selectNodes([]);
}
