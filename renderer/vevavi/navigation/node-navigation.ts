import type { PageCommand } from '../../../shared/contracts/runtime-commands.js';
import type { VevaviNodeGenerationSpec, VevaviViewport } from '../../../shared/contracts/vevavi.js';
import { afterFrames } from '../../app/ui/after-frames.js';
import { isUnnamed, isWritable } from '../../app/ui/write-ahead.js';
import type { FlowControl } from '../context/projected-node.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import type { CreateNodeRequest } from '../context/vevavi-view.js';
import { deepEqualIgnoringFunctions } from '../flow/deep-equal.js';
import { isTuckedAway } from '../flow/far/far-view.js';
import {
  appearance,
  cardsInView,
  fitCards,
  fitVevavi,
  goAfter,
  recognisableZoom,
  seenCards,
  showCards,
  shownFor,
  wholeZoom,
  zoomToSee,
} from '../flow/fit-cards.js';
import { nodeElement } from '../rules/node-element.js';
import { withoutGroupMembers } from '../rules/reference-nodes.js';
import type { NodeTypeKind } from './vevavi-node-type-menu.js';

/**
 * Selects the card, or the collapsed group that it lies in. One that is not in plain sight comes to the middle, as large as
 * the user sees the canvas: the view comes closer only where cards cannot be told apart, and goes back only where the card
 * would not fit.
 */
export async function focusNode({ view, flow, stage }: VevaviContext, nodeId: string): Promise<void> {
  const [shownId = nodeId] = flow ? shownFor(flow, [nodeId]) : [];
  view.selectNodes([shownId]);
  if (flow && !(stage.current && isInPlainSight(flow, stage.current, shownId))) {
    const zoom = focusZoom(flow, stage.current, shownId);
    await fitCards(flow, [shownId], { minZoom: zoom, maxZoom: zoom, duration: 220 });
  }
  await giveFocus(shownId);
}

function focusZoom(flow: FlowControl, stage: HTMLElement | null, nodeId: string): number {
  const zoom = flow.getZoom();
  if (zoom < recognisableZoom) return 0.55;
  const fits = stage ? zoomToSee(flow, stage, [nodeId]) : zoom;
  return Math.min(zoom, Math.max(recognisableZoom, fits));
}

const isInPlainSight = (flow: FlowControl, stage: HTMLElement, nodeId: string) =>
  flow.getZoom() >= recognisableZoom && cardsInView(flow, stage, [nodeId]).length > 0;

export const zoomIn = ({ flow }: VevaviContext) => void flow?.zoomIn({ duration: 180 });
export const zoomOut = ({ flow }: VevaviContext) => void flow?.zoomOut({ duration: 180 });
export const fitView = ({ flow, stage: { current: stage } }: VevaviContext) =>
  void (flow && stage && fitVevavi(flow, stage, { ...wholeZoom, duration: 260 }));

/** Goes after the cards that the user sees when `change` takes most of them elsewhere. */
export async function keepInView(context: VevaviContext, change: () => Promise<unknown>): Promise<void> {
  const { flow, stage } = context;
  if (!flow || !stage.current) return void (await change());
  const shown = flow.getNodes().flatMap((node) => (isTuckedAway(node) ? [] : node.id));
  const seen = cardsInView(flow, stage.current, shown);
  await change();
  // By then the graph view knows the new places.
  await new Promise<void>((resolve) => afterFrames(2, resolve));
  const left = seen.filter((id) => flow.getNode(id));
  if (!stage.current || cardsInView(flow, stage.current, left).length * 2 >= left.length) return;
  await goAfter(context, () => fitCards(flow, left, { minZoom: 0.05, maxZoom: flow.getZoom(), duration: 240 }));
}

const draftGenerations: Readonly<Partial<Record<NodeTypeKind, VevaviNodeGenerationSpec>>> = {
  image: { kind: 'image', model: 'gpt-image-2' },
  video: { kind: 'video', model: 'kling-3-0' },
};

/** The runtime finds a free place in sight where no position is given. */
export function draftNodeCreateCommand({
  sessionId,
  kind,
  position,
  sourceNodeIds = [],
  prompt,
}: CreateNodeRequest & { sessionId: string; kind: NodeTypeKind }): PageCommand & { type: 'vevavi.node.create' } {
  const draftGeneration = draftGenerations[kind];
  return {
    type: 'vevavi.node.create',
    sessionId,
    kind: 'instruction',
    title: '',
    draft: true,
    ...(position && { position }),
    requestedKind: kind,
    ...(draftGeneration && { draftGeneration }),
    ...(sourceNodeIds.length > 0 && { sourceNodeIds }),
    ...(prompt && { prompt }),
  };
}

/** Makes the card that is asked for, in the open menu if nowhere else, selects it, and returns its id once it is drawn. */
export async function createNode(
  context: VevaviContext,
  kind: NodeTypeKind,
  request: CreateNodeRequest = context.view.getState().createNodeRequest ?? {},
): Promise<string | undefined> {
  const { conversation, view, invoke } = context;
  view.update({ createNodeRequest: undefined });
  if (!conversation) return undefined;
  const created = await invoke(draftNodeCreateCommand({ ...request, kind, sessionId: conversation.id }));
  const nodeId = created?.nodeIds?.[0];
  if (!nodeId) return undefined;
  view.selectNodes([nodeId]);
  // The editor of a text opens as soon as its card is shown: until then the bar would only flash up.
  view.update(kind === 'text' ? { dismissedBarNodeId: nodeId } : { promptCalledAt: 'card' });
  await appearance(() => context.flow?.getInternalNode(nodeId)?.measured.width);
  return nodeId;
}

/**
 * Selects cards that have come, and gives one that can be seen the focus. The view goes to them only if none can, and not
 * for who has looked elsewhere since. Where there is nothing else, it goes back as far as they need.
 */
export async function goOnWithCards(
  context: VevaviContext,
  cameIds: string[],
  { since, keepsView }: { since?: VevaviViewport; keepsView?: boolean } = {},
): Promise<void> {
  const nodeIds = withoutGroupMembers(cameIds, context.conversation?.nodes);
  const [first] = nodeIds;
  if (!first) return;
  context.view.selectNodes(nodeIds);
  const isElsewhere = keepsView || (since && !deepEqualIgnoringFunctions(since, context.flow?.getViewport()));
  if (isElsewhere) await appearance(() => context.flow?.getInternalNode(first)?.measured.width);
  else {
    await goAfter(context, async () => {
      await showCards(context, nodeIds, true);
      const { flow, stage, conversation } = context;
      const came = new Set(cameIds);
      const hasOthers = conversation?.nodes.some(({ id, kind }) => !came.has(id) && kind !== 'operation');
      if (hasOthers || !flow || !stage.current) return;
      if (zoomToSee(flow, stage.current, nodeIds) < flow.getZoom()) await showCards(context, nodeIds);
    });
  }
  // The focus would stay at an earlier card, which looks as if that were selected too. But who has begun to write meanwhile
  // must not lose a letter. The graph view goes to a card that gets the focus out of sight.
  const { activeElement } = document;
  if (isWritable(activeElement) && !isUnnamed(activeElement)) return;
  const { flow, stage } = context;
  const [seen = isElsewhere ? undefined : first] = flow && stage.current ? seenCards(flow, stage.current, nodeIds) : [];
  if (seen) await giveFocus(seen);
}

/** Selects what the library has put on the canvas while it covered it, and brings all of it into view. */
export async function showPlacedCards(context: VevaviContext): Promise<void> {
  const { view } = context;
  const { placedNodeIds } = view.getState();
  if (!placedNodeIds) return;
  view.update({ placedNodeIds: undefined });
  view.selectNodes(placedNodeIds);
  await goAfter(context, () => showCards(context, placedNodeIds));
}

/** Gives the card the focus, so that keys work on it. */
async function giveFocus(nodeId: string): Promise<void> {
  const element = await appearance(() => nodeElement(nodeId));
  // Whatever has the focus keeps it from an element that does not scroll into view.
  (document.activeElement as HTMLElement | null)?.blur();
  element?.focus({ preventScroll: true });
}

export async function toggleTrash(context: VevaviContext): Promise<void> {
  const { conversation, view, library, activeSessionId } = context;
  library.hideMaterialLibrary();
  if (view.getState().trashOpen || !conversation) {
    view.update({ trashOpen: false });
    return;
  }
  view.update({ trashLoading: true });
  const snapshot = await context.refreshSnapshot();
  // The user may have gone to another canvas meanwhile.
  const isSame = snapshot?.activeSessionId === conversation.id && activeSessionId.current === conversation.id;
  view.update({ trashLoading: false, ...(isSame && { trashOpen: true }) });
}
