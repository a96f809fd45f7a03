import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import type { VevaviHistoryEntry, VevaviNode, VevaviPastePlacement } from '../../../shared/contracts/vevavi.js';
import { isTextFileName } from '../../../shared/files/node-text-files.js';
import { isAgentsEntry } from '../../../shared/vevavi/history-entries.js';
import { inChunks } from '../../app/bridge/in-chunks.js';
import { askHost } from '../../app/errors/ask-host.js';
import { orderedAt } from '../../app/replica/order-times.js';
import { lastPageWorkAt, type PageStep, pageStepBefore, takePageStep } from '../../app/replica/page-steps.js';
import { afterFrames } from '../../app/ui/after-frames.js';
import { tellUnseenWork } from '../artifact/item-files.js';
import type { ShownConversation } from '../context/shown-conversation.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { storeSteppedTo } from '../direct-generation/store-entries.js';
import { boundsInSight, comeBack, focusSelection, seenCards } from '../flow/fit-cards.js';
import { goOnWithCards, keepInView } from '../navigation/node-navigation.js';
import { pictureSoonMade } from '../projection/node-tool-commands.js';
import { collapsedGroupProxyEdges } from '../rules/collapsed-group-proxy-edges.js';
import { cardOfRun, isDirectGenerationRun } from '../rules/direct-generation-runs.js';
import { selectedForMessage, selectionKey } from '../rules/effective-selection.js';
import { withoutGroupMembers } from '../rules/reference-nodes.js';
import { bringChosenFiles, bringFiles, callOffFiles } from './arriving-files.js';
import { tellOfDeletedCanvas } from './deleted-canvas.js';
import { canMark, markedByStep, noteMarks } from './marks-of-steps.js';
import {
  hasGoneOnSince,
  isMadeWithCard,
  isMadeWithMask,
  lastOrderedAt,
  lastOrderOf,
  openOrders,
  questionOfLastChange,
  takeBackOrders,
  tellStopped,
} from './take-back-orders.js';
import { countUnseen, isAnySeen, tellPrompt, tellSettings, tellStep, tellUnseenDeletion } from './unseen-step.js';

// What the user does to the canvas. `invoke` tells of every failure, so each step goes on only with an answer.

export const undo = (context: VevaviContext): Promise<void> => step(context, 'undo');
export const redo = (context: VevaviContext): Promise<void> => step(context, 'redo');

/** Cards that were moved in this window are back at once, all others when the runtime has answered. */
async function step(context: VevaviContext, direction: 'undo' | 'redo'): Promise<void> {
  const { geometry, invoke, ownMoves } = context;
  await geometry.settled();
  if (direction === 'undo') await pictureSoonMade();
  if (direction === 'undo' && (tellOfDeletedCanvas(context) || callOffFiles(context, lastDoneAt(context)))) return;
  const beside = await takePageStep(context.replica, direction);
  if (beside) await goOnAtPrompt(context, beside);
  if (beside || (direction === 'redo' && hasGoneOnSince(context))) return;
  const lastOrder = direction === 'undo' ? orderSinceLastChange(context) : undefined;
  if (lastOrder && !isMadeWithCard(context, lastOrder)) {
    await takeBackOrders(context, [lastOrder]);
    const hasLeft = hasLeftWork(context, lastOrder) || isMadeWithMask(context, lastOrder);
    if (isDirectGenerationRun(lastOrder) || !hasLeft) return;
  }
  const tellOrders = ordersOfCards(context);
  const question = direction === 'undo' ? questionOfLastChange(context) : undefined;
  if (question) await takeBackOrders(context, [question]);
  await takeSteps(context, direction, async (sessionId) => {
    const command = { type: `vevavi.${direction}`, sessionId } as const;
    const move = ownMoves.next(direction);
    if (!move) return invoke(command);
    await ownMoves.make(move, () => geometry.send([command], move.to));
    return undefined;
  });
  tellOrders();
  // What stays, or may cost something, matters more.
  const isTold = context.view.getState().unseenWork !== undefined;
  if (question && !isTold) tellUnseenWork(context, context.t('agentError.cancelled.title'));
}

/** Shows what a step has changed in the prompt of a card in sight: its words stand at the selected card, also when it is closed. */
async function goOnAtPrompt(context: VevaviContext, step: PageStep): Promise<void> {
  const { conversation, view } = context;
  const node = conversation?.nodes.find(({ id }) => id === step.nodeId);
  if (!node) return;
  await storeSteppedTo(context, node.id);
  const isMarked = selectionKey(view.getState().selectedNodeIds) === node.id;
  const canShow = isAnySeen(context, [node.id]) && (isMarked || canMark(context, [node.id]));
  if (!isMarked && canShow) await goOnWithReturned(context, [node.id]);
  // Not before: it would go and come again with each of several quick steps.
  view.update({ unseenWork: undefined });
  if (!step.isOfWords) tellSettings(context, node);
  else tellPrompt(context, node);
}

/** When the user has last changed the canvas, ordered something, or written a name or at a card. */
const lastDoneAt = (context: VevaviContext) => [
  lastChangeOf(context)?.createdAt,
  lastOrderedAt(context),
  lastPageWorkAt(context.snapshot),
];

const lastChangeOf = ({ conversation }: VevaviContext) =>
  conversation?.vevaviHistory.entries.find(({ direction }) => direction === 'undo');

/** The last thing that the user has done, if that was to order something, at a card or from the agent. */
function orderSinceLastChange(context: VevaviContext): AgentRun | undefined {
  const [order, change] = [lastOrderOf(context), lastChangeOf(context)];
  return order && change && change.createdAt > orderedAt(order) ? undefined : order;
}

/** Whether the agent has put something on the canvas before it could be stopped, and the user has changed nothing since. */
function hasLeftWork(context: VevaviContext, order: AgentRun): boolean {
  const change = lastChangeOf(context);
  // It may have begun before it asked, and the user may have done something else before the answer.
  return change !== undefined && change.createdAt > (isAgentsEntry(change.id) ? order.createdAt : orderedAt(order));
}

/** Undoes or redoes this change with all that come before it on the way. */
export async function goThroughHistory(context: VevaviContext, entry: VevaviHistoryEntry): Promise<void> {
  const { direction, createdAt } = entry;
  const orders = direction === 'undo' ? openOrders(context).filter((order) => orderedAt(order) >= createdAt) : [];
  await takeBackOrders(context, orders);
  // It must not overtake a move that is still on its way.
  await context.geometry.settled();
  const goTo = ({ id: revisionId }: VevaviHistoryEntry) =>
    takeSteps(context, direction, (sessionId) =>
      context.invoke({ type: 'vevavi.history.restore', sessionId, revisionId, direction }),
    );
  const stepBefore = () => pageStepBefore(context.snapshot, entry);
  for (let step = stepBefore(); step; step = stepBefore()) {
    const { at } = step;
    const isNewer = (other: VevaviHistoryEntry) => other.direction === direction && other.createdAt > at;
    const newer = context.conversation?.vevaviHistory.entries.findLast(isNewer);
    if (newer) await goTo(newer);
    await step.take(context.replica);
    if (step.nodeId) await storeSteppedTo(context, step.nodeId);
  }
  await goTo(entry);
}

/** Steps are taken as fast as the keys are pressed, but shown one after the other. */
let lastShown = Promise.resolve();

/** Takes steps, and leaves the view to the hand: what has changed out of sight is told of. */
async function takeSteps(
  context: VevaviContext,
  direction: 'undo' | 'redo',
  take: (sessionId: string) => Promise<{ keepsContent?: boolean } | null | undefined>,
): Promise<void> {
  const { conversation: before, flow, stage, view } = context;
  if (!before) return;
  const { selectedNodeIds: selected } = view.getState();
  const marked = selectedForMessage(view.getState());
  const seen = flow && stage.current ? seenCards(flow, stage.current) : [];
  const taken = await take(before.id);
  const { conversation: now } = context;
  noteMarks(marked, before, now);
  if (now?.vevaviId !== before.vevaviId) return;
  // With no step left, what was said of the last one still holds.
  if (!taken?.keepsContent && now.nodes === before.nodes && now.vevaviHistory === before.vevaviHistory) return;
  const show = async () => {
    if (direction === 'undo') await comeBack(context, takenEntries(before, now));
    // By then the graph view has the cards where they are now.
    await new Promise<void>((resolve) => afterFrames(2, resolve));
    const changed = changedCards(before, now);
    const present = new Set(now.nodes.map(idOf));
    const isUnseen = !isAnySeen(context, changed.map(idOf)) && seen.every((id) => present.has(id));
    const returned = markedByStep(before, now, changed);
    // The next key means the card that the user has selected meanwhile, and never what is out of sight.
    const isHandFree = view.getState().selectedNodeIds.every((id) => selected.includes(id));
    const canReturn = isHandFree && canMark(context, returned) && isAnySeen(context, returned);
    if (canReturn) await goOnWithReturned(context, returned);
    tellStep(context, { direction, before, now, changed, isUnseen, keepsContent: taken?.keepsContent });
  };
  lastShown = lastShown.then(show, show);
  await lastShown;
}

/** The entries that undo has taken. */
function takenEntries(before: ShownConversation, now: ShownConversation): Set<string> {
  const taken = new Set(before.vevaviHistory.entries.flatMap(({ id, direction }) => (direction === 'undo' ? id : [])));
  for (const { id } of now.vevaviHistory.entries) taken.delete(id);
  return taken;
}

/** The cards that are new or different, or have a line that is there only before or now. */
function changedCards(before: ShownConversation, now: ShownConversation): VevaviNode[] {
  const known = new Set(before.nodes);
  const [had, has] = [before, now].map(({ edges }) => new Set(edges.map(({ id }) => id)));
  const otherLines = [...before.edges, ...now.edges].filter(({ id }) => !had!.has(id) || !has!.has(id));
  const ends = new Set(otherLines.flatMap(({ source, target }) => [source, target]));
  return now.nodes.filter((node) => !known.has(node) || ends.has(node.id));
}

const idOf = ({ id }: VevaviNode) => id;

/** Whoever has pressed the tool by key can press it again. */
async function goOnWithReturned(context: VevaviContext, nodeIds: string[]): Promise<void> {
  const tool = document.activeElement?.closest<HTMLElement>('button');
  await goOnWithCards(context, nodeIds, { keepsView: true });
  tool?.focus({ preventScroll: true });
}

/** Several selected cards, what is in the group that is selected or has the selected card, or else the whole canvas. */
export async function quickAlign(context: VevaviContext): Promise<void> {
  const { activeSessionId, conversation, geometry, invoke, view } = context;
  const { selectedNodeIds } = view.getState();
  await geometry.settled();
  const selected = conversation?.nodes.find(({ id }) => id === selectedNodeIds[0]);
  const groupId = selected?.kind === 'group' ? selected.id : selected?.groupId;
  const nodeIds = selectedNodeIds.length > 1 ? selectedNodeIds : groupId ? [groupId] : undefined;
  const { current: sessionId } = activeSessionId;
  if (!sessionId) return;
  await keepInView(context, async () => {
    const aligned = await invoke({ type: 'vevavi.autoLayout', sessionId, nodeIds });
    // Whoever sees no change may think that there is one to undo.
    if (aligned?.nodeIds?.length === 0) tellUnseenWork(context, context.t('quickAlign.nothing'));
  });
}

export function selectAll(context: VevaviContext): void {
  context.view.selectNodes(context.conversation?.nodes.map(({ id }) => id) ?? []);
  focusSelection(context);
}

export async function copyNodes({ conversation, invoke }: VevaviContext, nodeIds: string[]): Promise<void> {
  if (conversation) await invoke({ type: 'vevavi.clipboard.copy', sessionId: conversation.id, nodeIds });
}

/** Pastes at the point, or else into what the user sees. What is for a message leaves that as it is. */
export async function pasteNodes(context: VevaviContext, target?: Point | 'message'): Promise<void> {
  const { conversation, invoke } = context;
  const visibleBounds = boundsInSight(context);
  const isForMessage = target === 'message';
  const placement: VevaviPastePlacement | undefined =
    target && !isForMessage
      ? { type: 'point', point: target }
      : visibleBounds && { type: 'viewport', visibleBounds, ...(isForMessage && { isForMessage }) };
  if (!conversation || !placement) return;
  const paste = async () => {
    const command = { type: 'vevavi.clipboard.paste', sessionId: conversation.id, placement } as const;
    // Words may be in the clipboard, which are for fields.
    const tell = (message: string) => tellUnseenWork(context, message);
    const pasted = await invoke(command, { failureTarget: { kind: 'refusal', code: 'clipboard_empty', tell } });
    const titles = pasted?.lostTitles?.join(', ');
    if (titles) context.setError(context.t('vevavi.pastedWithout', { titles }));
    return pasted;
  };
  await bringFiles(context, paste, { isForMessage });
}

/** Puts cards into the trash. Answers whether all of them went. */
async function trashNodes(context: VevaviContext, nodeIds: string[]): Promise<boolean> {
  const { conversation, geometry, invoke, view } = context;
  if (!conversation) return false;
  const marked = selectedForMessage(view.getState());
  const named = withoutGroupMembers(nodeIds, conversation.nodes);
  const tellOrders = ordersOfCards(context);
  const unseen = countUnseen(context, named);
  await geometry.settled();
  const isDone = Boolean(await invoke({ type: 'vevavi.node.remove', sessionId: conversation.id, nodeIds: named }));
  if (!isDone) return false;
  noteMarks(marked, conversation, context.conversation);
  tellUnseenDeletion(context, unseen);
  tellOrders();
  return true;
}

/** Answers how to say that nothing more is made for the cards that are gone by then. The runtime stops that by itself. */
function ordersOfCards(context: VevaviContext): () => void {
  const { conversation: before, snapshot } = context;
  const { activeAgentNodeIds = [], waitingNodeIds = [] } = snapshot ?? {};
  const atWork = new Set(activeAgentNodeIds.filter((id) => !waitingNodeIds.includes(id)));
  const ordered = new Set(
    openOrders(context).flatMap((run) => (run.status === 'waiting_approval' ? [] : cardOfRun(run))),
  );
  const isPaidFor = ({ id, data: { draft } }: VevaviNode) =>
    ordered.has(id) || (atWork.has(id) && draft && !draft.imageTransform && draft.requestedKind !== 'text');
  const paidFor = before?.nodes.filter(isPaidFor).map(idOf);
  return () => {
    const { conversation: now } = context;
    if (now?.vevaviId !== before?.vevaviId) return;
    const left = new Set(now?.nodes.map(idOf));
    if (paidFor?.some((id) => !left.has(id))) tellStopped(context);
  };
}

export async function removeNodes(context: VevaviContext, nodeIds: string[]): Promise<void> {
  if (await trashNodes(context, nodeIds)) context.view.selectNodes([]);
}

export async function deleteSelection(context: VevaviContext): Promise<void> {
  const { conversation, view, invoke } = context;
  const { selectedNodeIds, selectedEdgeIds } = view.getState();
  if (!conversation) return;
  if (selectedNodeIds.length && !(await trashNodes(context, selectedNodeIds))) return;
  const cut = selectedRelations(conversation, selectedNodeIds, selectedEdgeIds);
  for (const relations of inChunks(cut, commandLimits.relations)) {
    await invoke({ type: 'vevavi.edge.disconnect', sessionId: conversation.id, relations });
  }
  view.selectNodes([]);
}

/** The stored relations behind the selected edges, without those that go with a removed card. */
function selectedRelations(
  { nodes, edges }: NonNullable<VevaviContext['conversation']>,
  removedNodeIds: string[],
  selectedEdgeIds: string[],
) {
  if (!selectedEdgeIds.length) return [];
  const drawn = collapsedGroupProxyEdges(nodes, edges).filter(({ id }) => selectedEdgeIds.includes(id));
  const selected = new Set(drawn.flatMap(({ originalEdgeIds }) => originalEdgeIds));
  const removed = new Set(removedNodeIds);
  return edges
    .filter(({ id, source, target }) => selected.has(id) && !removed.has(source) && !removed.has(target))
    .map(({ source, target }) => ({ source, target }));
}

/** Around these cards, or an empty one at the point. Its name can be written at once. Answers whether it was made. */
export async function createGroup(context: VevaviContext, nodeIds: string[], position?: Point): Promise<boolean> {
  const { conversation, invoke, setError, t, view } = context;
  if (!conversation) return false;
  if (nodeIds.length > commandLimits.groupMembers) {
    setError(t('vevavi.groupTooLarge', { count: commandLimits.groupMembers }));
    return false;
  }
  const group = { title: t('vevavi.untitledGroup'), nodeIds, ...(position && { position }) };
  if (!(await invoke({ type: 'vevavi.group.create', sessionId: conversation.id, ...group }))) return false;
  view.update({ renamingGroupId: context.conversation?.nodes.findLast(({ kind }) => kind === 'group')?.id });
  return true;
}

/** Shows the folder of the project, in which that of the canvas lies. */
export async function revealProjectFolder(context: VevaviContext): Promise<void> {
  const projectId = context.snapshot?.activeVevavi?.projectId;
  if (!projectId) return;
  await askHost(context, 'app.error.revealProjectFolder', (desktop) => desktop.revealProjectFolder(projectId));
}

/** Asks for files and puts them where the user sees free room. */
export async function importNodes(context: VevaviContext): Promise<void> {
  const { conversation } = context;
  if (!conversation) return;
  await askHost(context, 'app.error.assetImport', (desktop) =>
    bringChosenFiles(context, () => desktop.selectAssets(conversation.id, [], 'vevavi')),
  );
}

/** Asks where to put the canvas as one file. */
export async function exportVevavi(context: VevaviContext): Promise<void> {
  const { conversation, t } = context;
  if (!conversation) return;
  const isSaved = await askHost(context, 'app.error.vevaviExport', (desktop) => desktop.exportVevavi(conversation.id));
  const hasFiles = conversation.nodes.some(({ data }) => data.items?.some(({ name }) => !isTextFileName(name)));
  if (isSaved && hasFiles) tellUnseenWork(context, t('vevavi.exportedWithout'), { forMs: 10_000 });
}

/** Asks for such a file, and adds its cards to this canvas. */
export async function importVevavi(context: VevaviContext): Promise<void> {
  const { conversation } = context;
  if (!conversation) return;
  await askHost(context, 'app.error.vevaviImport', (desktop) =>
    bringChosenFiles(
      context,
      async () => {
        const imported = await desktop.importVevavi(conversation.id);
        const count = imported?.missingFileCount;
        if (count) tellUnseenWork(context, context.t('vevavi.importedWithoutFiles', { count }), { forMs: 10_000 });
        return imported;
      },
      true,
    ),
  );
}
