/*
 * Carries out what the user does at a card, by resizing it or by pressing something in its bars. A
 * resize goes out as one geometry command together with the new place and size. `barCallbacks`
 * binds the other actions to one card id, and most of them read the conversation or the view at
 * the time of the press. Several steps depend on their order: words are stored before an order is
 * sent, and the focus and the called prompt are dealt with before a paid result is fetched.
 */
import type { OpenOrder } from '../../../shared/contracts/application.js';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import type { PageCommand } from '../../../shared/contracts/runtime-commands.js';
import { inChunks } from '../../app/bridge/in-chunks.js';
import { fetchPaidResult } from '../../app/replica/fetch-paid-result.js';
import { isWritable } from '../../app/ui/write-ahead.js';
import type { ApprovalAnswer } from '../context/agent-commands.js';
import type { NodeResize } from '../context/creative-node-data.js';
import type { DirectGenerationRequest } from '../context/node-bar-inputs.js';
import { giveUpPaidResult } from '../context/paid-results.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { markOrdered } from '../direct-generation/mark-ordered.js';
import { changeReferences, storeEntries, storeOrder } from '../direct-generation/store-entries.js';
import { appearance } from '../flow/fit-cards.js';
import { moveStart } from '../flow/node-moves.js';
import { promptElement } from '../flow/stage-elements.js';
import { connectNodes } from '../flow/use-node-connections.js';
import { absoluteNodePositions } from '../rules/group-assignment.js';
import { nodeElement } from '../rules/node-element.js';

/** A card that grew to the left has also moved. */
export function resizeNode(context: VevaviContext, resize: NodeResize): void {
  const { nodeId, width, height, geometrySessionId, position, showsAllText } = resize;
  const start = moveStart(context);
  const node = start?.nodes.find(({ id }) => id === nodeId);
  // A resize that began in another session is dropped, as is one whose card has gone.
  if (!start || !node || context.activeSessionId.current !== geometrySessionId) return;
  const { sessionId } = start;
  const size = { nodeId, width, height };
  // Groups grow to the right and downwards alone.
  const [moved] =
    position && node.kind !== 'group' ? absoluteNodePositions(start.nodes, [{ id: nodeId, position }]) : [];
  // Compared after rounding: with the card at x 100, a move to 100.4 counts as none and the size
  // goes alone, while 100.6 rounds to 101 and sends the place too.
  const isMoved = moved && (Math.round(moved.x) !== node.position.x || Math.round(moved.y) !== node.position.y);
  const place = isMoved ? { position: { x: moved.x, y: moved.y } } : {};
  const command: PageCommand =
    node.kind === 'group'
      ? { type: 'vevavi.group.resize', sessionId, ...size }
      : { type: 'vevavi.node.resize', sessionId, ...size, ...place, showsAllText };
  void context.geometry.send([command], new Map([[nodeId, { ...place, size: { width, height } }]]));
}

/** What the bars of a card do. They read the context when they are called. */
export function barCallbacks(context: VevaviContext, nodeId: string) {
  const { view, agent } = context;
  // Looks for the order at the press, not when the bar is drawn. Without a fetchable order for
  // this card nothing happens.
  const withPaidOrder = (act: typeof fetchPaidResult) => async () => {
    const isPaid = ({ state, targetNodeId }: OpenOrder) => state === 'fetchable' && targetNodeId === nodeId;
    const order = context.conversation?.openOrders?.find(isPaid);
    if (order) await act(context.replica, order);
  };
  return {
    onAddReference: (candidateId: string) =>
      void changeReferences(context, nodeId, () => connectNodes(context, [candidateId], nodeId)),
    onRemoveReference: (referenceId: string) =>
      void changeReferences(context, nodeId, () => disconnect(context, referenceId, nodeId)),
    // Sends the whole list in its new order, not the one step that changed.
    onReferenceOrderChange(sourceNodeIds: string[]) {
      const { conversation, invoke } = context;
      if (conversation) void invoke({ type: 'vevavi.node.update', sessionId: conversation.id, nodeId, sourceNodeIds });
    },
    onEntered: () => storeEntries(context, nodeId),
    async onGenerate(request: DirectGenerationRequest) {
      markOrdered(context);
      // Awaited before the run starts, so that a failure to store keeps the order from going out.
      await storeOrder(context, nodeId, request);
      return agent.runDirectGeneration(nodeId, request);
    },
    onDismiss() {
      // A prompt that was called for goes back into its line. What has come by itself goes away.
      const wasCalled = view.getState().promptCalledAt !== undefined;
      if (wasCalled) nodeElement(nodeId)?.focus({ preventScroll: true });
      // `wasCalled` has to be read before this, as the update clears it. A card that is noted as
      // dismissed gets no generation bar from `nodeBars`.
      view.update({ promptCalledAt: undefined, ...(!wasCalled && { dismissedBarNodeId: nodeId }) });
    },
    async onFetchPaid() {
      // The press leaves the focus in a prompt that is open, which would go on lying over other cards.
      nodeElement(nodeId)?.focus({ preventScroll: true });
      view.update({ promptCalledAt: undefined });
      await withPaidOrder(fetchPaidResult)();
    },
    onGiveUpPaid: withPaidOrder(giveUpPaidResult),
    async onApprovalRespond(answer: ApprovalAnswer) {
      // Remembered before the answer is sent, since the view may change while that is under way.
      const { promptCalledAt } = view.getState();
      await agent.respondApproval(answer);
      // After the wait the user may be elsewhere. With cards a and b selected the joined ids are
      // "a,b", which equals neither id, so the focus stays where it is.
      if (answer.decision !== 'deny' || view.getState().selectedNodeIds.join() !== nodeId) return;
      // Whoever says no goes on in the words that were not sent, or at the card where nothing was open before.
      view.update({ promptCalledAt, selectionOrigin: undefined });
      const prompt = promptCalledAt && (await appearance(() => promptElement(nodeId)));
      // Whoever already writes in some field keeps the focus there.
      if (!isWritable(document.activeElement)) (prompt || nodeElement(nodeId))?.focus({ preventScroll: true });
    },
    onStop: async (runId: string) => void (await agent.cancelRun(runId)),
  };
}

async function disconnect({ conversation, invoke }: VevaviContext, source: string, target: string): Promise<void> {
  // There may be several edges between the same two cards, and all of them go.
  const edges = conversation?.edges.filter((edge) => edge.source === source && edge.target === target) ?? [];
  if (!conversation || !edges.length) return;
  const relations = edges.map((edge) => ({ source: edge.source, target: edge.target }));
  // One chunk after the other, each within the limit for a command. The conversation was taken at
  // the start, so later chunks go to the same session even if another is opened meanwhile.
  for (const chunk of inChunks(relations, commandLimits.relations)) {
    await invoke({ type: 'vevavi.edge.disconnect', sessionId: conversation.id, relations: chunk });
  }
}
