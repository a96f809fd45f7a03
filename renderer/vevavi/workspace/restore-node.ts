import type { VevaviContext } from '../context/vevavi-context.js';
import { goOnWithCards } from '../navigation/node-navigation.js';
import { tellReturned } from './unseen-step.js';

const restoredNodeHighlightMs = 1200;

/** The node that is on its way back. To ask for it once more is the second half of a double click, and would fail. */
let returningNodeId: string | undefined;

/** Brings a card back from the trash. */
export async function restoreNode(context: VevaviContext, nodeId: string): Promise<void> {
  const { conversation, view, invoke } = context;
  if (!conversation || returningNodeId === nodeId) return;
  returningNodeId = nodeId;
  const restored = await invoke({ type: 'vevavi.node.restore', sessionId: conversation.id, nodeIds: [nodeId] });
  returningNodeId = undefined;
  if (!restored?.nodeIds?.includes(nodeId)) return;
  view.update({ trashOpen: false, recentlyRestoredNodeId: nodeId });
  const isLast = () => view.getState().recentlyRestoredNodeId === nodeId;
  setTimeout(() => isLast() && view.update({ recentlyRestoredNodeId: undefined }), restoredNodeHighlightMs);
  // The view stays where it is, as with undo and redo.
  await goOnWithCards(context, [nodeId], { keepsView: true });
  tellReturned(context, nodeId);
}
