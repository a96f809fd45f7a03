import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import type {
  ActiveVevavi,
  VevaviHistoryEntry,
  VevaviNode,
  VevaviPastePlacement,
  VevaviViewport,
} from '../../../shared/contracts/vevavi.js';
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
import {
  agentsWork,
  boundsInSight,
  earlierView,
  focusSelection,
  goAfter,
  isSomethingInView,
  notePursuit,
  seenCards,
  showCards,
  shownFor,
} from '../flow/fit-cards.js';
import { goOnWithCards, keepInView } from '../navigation/node-navigation.js';
import { pictureSoonMade } from '../projection/node-tool-commands.js';
import { collapsedGroupProxyEdges } from '../rules/collapsed-group-proxy-edges.js';
import { cardOfRun, isDirectGenerationRun } from '../rules/direct-generation-runs.js';
import { selectedForMessage, selectionKey } from '../rules/effective-selection.js';
import { withoutGroupMembers } from '../rules/reference-nodes.js';
import { bringChosenFiles, bringFiles, callOffFiles } from './arriving-files.js';
import { tellOfDeletedCanvas } from './deleted-canvas.js';
import { canMark, isMarkedAgain, noteMarks } from './marks-of-steps.js';
import {
  hasGoneOnSince,
  isMadeWithCard,
  isMadeWithMask,
  lastOrderedAt,
  lastOrderOf,
  openOrders,
  takeBackOrders,
  tellStopped,
} from './take-back-orders.js';
import { countUnseen, tellPrompt, tellSettings, tellUnseenDeletion, tellUnseenStep } from './unseen-step.js';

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
  await tellUnseenStep(context, direction, async () => {
    let keepsContent: boolean | undefined;
    await showStep(context, direction, async (sessionId) => {
      const command = { type: `vevavi.${direction}`, sessionId } as const;
      const move = ownMoves.next(direction);
      if (move) await ownMoves.make(move, () => geometry.send([command], move.to));
      else keepsContent = (await invoke(command))?.keepsContent;
    });
    return keepsContent;
  });
  tellOrders();
}

/** Shows what a step has changed in the prompt of a card: its words stand at the selected card, also when it is closed. */
async function goOnAtPrompt(context: VevaviContext, step: PageStep): Promise<void> {
  const { conversation, view } = context;
  const node = conversation?.nodes.find(({ id }) => id === step.nodeId);
  view.update({ unseenWork: undefined });
  if (!node) return;
  await storeSteppedTo(context, node.id);
  const isMarked = selectionKey(view.getState().selectedNodeIds) === node.id;
  const canShow = isMarked || canMark(context, [node.id]);
  if (!isMarked && canShow) await goOnWithReturned(context, [node.id], false);
  if (!step.isOfWords) tellSettings(context, node);
  else if (!canShow) tellPrompt(context, node);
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
    showStep(context, direction, (sessionId) =>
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

/** Steps are taken as fast as the keys are pressed, but the view goes for one after the other. */
let lastShown = Promise.resolve();

async function showStep(
  context: VevaviContext,
  direction: 'undo' | 'redo',
  take: (sessionId: string) => Promise<unknown>,
): Promise<void> {
  const { conversation: before, flow, view } = context;
  const { selectedNodeIds: selected } = view.getState();
  if (!before) return;
  const marked = selectedForMessage(view.getState());
  await take(before.id);
  const { conversation: now } = context;
  noteMarks(marked, before, now);
  if (!flow || now?.vevaviId !== before.vevaviId) return;
  // Newer entries had nothing to take back.
  const taken = firstOfOthers(before, now, direction);
  const back = firstOfOthers(now, before, direction === 'undo' ? 'redo' : 'undo');
  const show = async () => {
    const from = flow.getViewport();
    await showChanges(context, { before, now, direction, selected, takenId: taken?.id });
    // What takes this step back leads back to here, if its change is in sight here.
    if (back) notePursuit(flow, { entryId: back.id, from, isStay: direction === 'undo' });
  };
  lastShown = lastShown.then(show, show);
  await lastShown;
}

/** The oldest entry of this stack that the other state of the canvas does not have. */
function firstOfOthers(
  { vevaviHistory }: Pick<ActiveVevavi, 'vevaviHistory'>,
  other: Pick<ActiveVevavi, 'vevaviHistory'>,
  direction: 'undo' | 'redo',
): VevaviHistoryEntry | undefined {
  const known = new Set(other.vevaviHistory.entries.map(({ id }) => id));
  return vevaviHistory.entries.findLast((entry) => entry.direction === direction && !known.has(entry.id));
}

/**
 * Selects what a step of undo or redo has brought back. The view comes back to where it was when the change was made, or
 * before the step that this one takes back, if it has gone from there only by itself and what has changed can be seen there.
 * Otherwise it stays as long as a part of that is in sight, and goes there if none is.
 */
async function showChanges(
  context: VevaviContext,
  {
    before,
    now,
    direction,
    selected,
    takenId,
  }: {
    before: ShownConversation;
    now: ShownConversation;
    direction: 'undo' | 'redo';
    selected: string[];
    takenId?: string;
  },
): Promise<void> {
  const { flow, stage, view } = context;
  if (!flow || !stage.current) return;
  const known = new Map(before.nodes.map((node) => [node.id, node]));
  const changed = now.nodes.filter((node) => known.get(node.id) !== node);
  const present = new Set(now.nodes.map(idOf));
  const isReturned = (node: VevaviNode) => {
    const { id, file } = node;
    const earlier = known.get(id);
    if (!earlier || earlier.file?.currentRevisionId !== file?.currentRevisionId) return true;
    // Only the bar of a selected card shows its settings.
    if (JSON.stringify(wishesOf(earlier)) !== JSON.stringify(wishesOf(node))) return true;
    // Whoever takes back a group has its cards in the hand again.
    return earlier.groupId !== undefined && !present.has(earlier.groupId);
  };
  const returned = changed.filter(isReturned).map(idOf);
  const others = now.nodes === before.nodes ? cardsOfOtherLines(before, now) : changed.map(idOf);
  const whence = earlierView(flow, takenId) ?? (others.length ? undefined : await viewFromEmptyPart(context));
  const earlier = whence && (await showsChanges(context, { view: whence, others, direction })) ? whence : undefined;
  if (earlier) await goAfter(context, () => flow.setViewport(earlier, { duration: 240 }));
  else if (!returned.length) await showCards(context, others, true);
  // The next key means the card that the user has selected meanwhile.
  if (now.nodes === before.nodes || view.getState().selectedNodeIds.some((id) => !selected.includes(id))) return;
  const keepsView = direction === 'redo' && Boolean(earlier);
  const marked = changed
    .filter((node) => {
      const earlier = known.get(node.id);
      if (!earlier) return isMarkedAgain(node.id);
      // Another picture is seen as it is.
      return isReturned(node) && earlier.file?.currentRevisionId === node.file?.currentRevisionId;
    })
    .map(idOf);
  if (canMark(context, marked)) await goOnWithReturned(context, marked, keepsView);
  else if (returned.length && !keepsView) await showCards(context, returned, true);
}

/** Whether the user can follow the step in this view. Who sees cards go with redo stays there. */
async function showsChanges(
  { flow, stage }: VevaviContext,
  { view, others, direction }: { view: VevaviViewport; others: string[]; direction: 'undo' | 'redo' },
): Promise<boolean> {
  // By then the graph view has the cards where they are now.
  await new Promise<void>((resolve) => afterFrames(2, resolve));
  if (!flow || !stage.current) return false;
  if (others.length) return seenCards(flow, stage.current, shownFor(flow, others), view).length > 0;
  return direction === 'undo' || !isSomethingInView(flow, stage.current);
}

/** What is to be made on the card. */
const wishesOf = ({ data: { draft, prompt, nextGeneration } }: VevaviNode) => [
  draft?.prompt,
  draft?.generation,
  prompt,
  nextGeneration,
];

/** The cards between which there is a line on one side only. */
function cardsOfOtherLines(before: Pick<ActiveVevavi, 'edges'>, now: Pick<ActiveVevavi, 'edges'>): string[] {
  const [known, left] = [before, now].map(({ edges }) => new Set(edges.map(({ id }) => id)));
  const others = [...before.edges.filter(({ id }) => !left!.has(id)), ...now.edges.filter(({ id }) => !known!.has(id))];
  return [...new Set(others.flatMap(({ source, target }) => [source, target]))];
}

/** Leads back from where the view has gone after cards of the agent that were the only ones there. */
async function viewFromEmptyPart({ flow, stage }: VevaviContext): Promise<VevaviViewport | undefined> {
  // By then the graph view has taken them away.
  await new Promise<void>((resolve) => afterFrames(2, resolve));
  return flow && stage.current && !isSomethingInView(flow, stage.current) ? earlierView(flow, agentsWork) : undefined;
}

const idOf = ({ id }: VevaviNode) => id;

/** Whoever has pressed the tool by key can press it again. */
async function goOnWithReturned(context: VevaviContext, nodeIds: string[], keepsView: boolean): Promise<void> {
  const tool = document.activeElement?.closest<HTMLElement>('button');
  await goOnWithCards(context, nodeIds, { keepsView });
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
  if (isSaved && hasFiles) tellUnseenWork(context, t('vevavi.exportedWithout'), 10_000);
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
        if (count) tellUnseenWork(context, context.t('vevavi.importedWithoutFiles', { count }), 10_000);
        return imported;
      },
      true,
    ),
  );
}
