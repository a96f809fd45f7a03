import { openNode } from '../artifact/artifact-actions.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { createNode } from '../navigation/node-navigation.js';
import type { NodeTypeKind } from '../navigation/vevavi-node-type-menu.js';

/** Its card is on the way. To ask for the same once more is the second half of a double click. */
let begunKind: NodeTypeKind | undefined;

/** Makes the card that a menu asks for. A text is written at once; other kinds are filled where they lie. */
export async function beginNode(context: VevaviContext, kind: NodeTypeKind): Promise<void> {
  if (begunKind === kind) return;
  begunKind = kind;
  const nodeId = await createNode(context, kind).finally(() => {
    begunKind = undefined;
  });
  const node = context.conversation?.nodes.find(({ id }) => id === nodeId);
  // Whoever has gone on to something else meanwhile is left there.
  const isStillMeant = context.view.getState().selectedNodeIds.join() === nodeId;
  if (kind === 'text' && node && isStillMeant) await openNode(context, node);
}
