import type { RuntimeCommand } from '../../../shared/contracts/runtime-commands.js';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { agentNodeTarget, generationSettingsPrompt, nodeWorkContext } from '../../agent/references/node-work.js';
import { afterFrames } from '../../app/ui/after-frames.js';
import type {
  ExpandImageRequest,
  ImageTransformBarInput,
  ImageTransformRequest,
  NodeTool,
  RemoveBackgroundRequest,
} from '../context/node-bar-inputs.js';
import type { ShownConversation } from '../context/shown-conversation.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { isUnderWay } from '../direct-generation/paid-run.js';
import { hasCardEntry } from '../direct-generation/use-card-entry.js';
import { fitCards, isInView } from '../flow/fit-cards.js';
import { nodeElement } from '../flow/stage-elements.js';
import { connectNodes } from '../flow/use-node-connections.js';
import { nodeToolTitles } from '../node-tools/node-tool-titles.js';
import { nodeDraft, pictureForTool, transformableImageItem } from '../rules/node-content.js';
import { referenceNodes } from '../rules/reference-nodes.js';

// What the bars at a card ask for. `invoke` tells of every failure, so each step goes on only with an answer.

/** Makes the card that is to get the new picture, and goes on in its bar. */
export async function createNodeToolDraft(context: VevaviContext, nodeId: string, tool: NodeTool): Promise<void> {
  const { conversation, view, invoke, t, flow, stage } = context;
  const source = conversation?.nodes.find(({ id }) => id === nodeId);
  const sourceVersionId = source && transformableImageItem(source)?.assetRef?.versionId;
  if (!conversation || !sourceVersionId) return;
  const isPaid = tool === 'remove-background' || tool === 'expand-image';
  const created = await invoke({
    type: 'vevavi.node.create',
    sessionId: conversation.id,
    kind: 'instruction',
    title: t(nodeToolTitles[tool]),
    draft: true,
    requestedKind: 'image',
    sourceNodeIds: [nodeId],
    ...(isPaid
      ? { draftApiTool: { kind: tool, sourceVersionId } }
      : { draftImageTransform: { mode: tool, sourceVersionId } }),
  });
  const draftId = created?.nodeIds?.[0];
  if (!draftId) return;
  view.selectNodes([draftId], 'application');
  view.update({ unusedToolDraftId: draftId, dismissedImageToolDraftId: undefined, dismissedBarNodeId: undefined });
  closeUnlessUsed(context, draftId);
  await new Promise<void>((resolve) => afterFrames(2, resolve));
  if (flow && stage.current && !isInView(flow, stage.current, draftId)) {
    const zoom = flow.getZoom();
    await fitCards(flow, [draftId], { minZoom: zoom, maxZoom: zoom, duration: 240 });
  }
  // The button that was pressed has gone with its card's bar, and the keyboard would be nowhere.
  stage.current?.querySelector<HTMLElement>('.tool-bar__fields :is(input, select)')?.focus({ preventScroll: true });
}

/** A tool that the user has only looked at takes its card along when the user goes on with something else. */
function closeUnlessUsed(context: VevaviContext, draftId: string): void {
  const { view, invoke } = context;
  const groupOf = (conversation?: ShownConversation) => conversation?.nodes.find(({ id }) => id === draftId)?.groupId;
  const firstGroup = groupOf(context.conversation);
  const earlierRuns = new Set(context.conversation?.runs?.map(({ id }) => id));
  const stop = view.subscribe(() => {
    const { unusedToolDraftId, selectedNodeIds } = view.getState();
    const isUnused = unusedToolDraftId === draftId;
    if (isUnused && selectedNodeIds.includes(draftId)) return;
    stop();
    const { conversation } = context;
    if (!isUnused || !conversation?.nodes.some(({ id }) => id === draftId) || hasCardEntry(draftId)) return;
    const joined = conversation.edges.filter(({ source, target }) => source === draftId || target === draftId);
    // Whoever was asked for something since may have been given the card.
    const isAtWork = conversation.runs?.some((run) => isUnderWay(run) && !earlierRuns.has(run.id));
    if (joined.length > 1 || groupOf(conversation) !== firstGroup || isAtWork) return;
    void invoke({ type: 'vevavi.node.remove', sessionId: conversation.id, nodeIds: [draftId] });
  });
}

/** Takes the draft away, and goes on with the picture that it was to be made from. */
export async function cancelNodeTool(
  { conversation, geometry, view, invoke }: VevaviContext,
  { draft, source }: { draft: VevaviNode; source: VevaviNode },
): Promise<void> {
  if (!conversation) return;
  await geometry.settled();
  const gone = await invoke({ type: 'vevavi.node.remove', sessionId: conversation.id, nodeIds: [draft.id] });
  if (!gone) return;
  view.selectNodes([source.id]);
  nodeElement(source.id)?.focus({ preventScroll: true });
}

/** The picture fills the draft. Of several, all others appear beside the source. */
export async function runImageTransform(
  context: VevaviContext,
  { node, sourceNode, sourceItem }: Pick<ImageTransformBarInput, 'node' | 'sourceNode' | 'sourceItem'>,
  request: ImageTransformRequest,
): Promise<boolean> {
  const { conversation, invoke, view } = context;
  if (!conversation) return false;
  view.update({ unusedToolDraftId: undefined });
  const command: RuntimeCommand = {
    type: 'image.transform.run',
    sessionId: conversation.id,
    sourceNodeId: sourceNode.id,
    targetNodeId: node.id,
    versionId: sourceItem.assetRef!.versionId,
    ...request,
  };
  const isDone = (await invoke(command, { failureTarget: { kind: 'card', nodeId: node.id } })) !== undefined;
  const known = new Set(conversation.nodes.map(({ id }) => id));
  const others = context.conversation?.nodes.filter(({ id }) => !known.has(id)).map(({ id }) => id) ?? [];
  // The bar of a single one would lie over its neighbours.
  if (request.pieces && others.length && view.getState().selectedNodeIds.join() === node.id) {
    view.selectNodes([node.id, ...others], 'application');
  }
  return isDone;
}

export async function generateText(
  { conversation, agent, t }: VevaviContext,
  nodeId: string,
  { prompt, modelId }: { prompt: string; modelId: string },
): Promise<boolean> {
  const work = conversation && nodeWorkContext(conversation, [nodeId], t);
  if (!work) return false;
  const generation = { kind: 'text', model: modelId } as const;
  return agent.sendPrompt({
    prompt: generationSettingsPrompt(prompt, generation),
    selectedNodeIds: [nodeId, ...work.references.map((reference) => reference.nodeId)],
    nodeWork: agentNodeTarget(work, generation, prompt),
    model: modelId,
  });
}

export function removeBackground(
  context: VevaviContext,
  nodeId: string,
  request: RemoveBackgroundRequest,
): Promise<boolean> {
  return orderAt(context, nodeId, (picture) => ({ type: 'vevavi.directRemoveBackground', ...picture, ...request }));
}

export function expandImage(context: VevaviContext, nodeId: string, request: ExpandImageRequest): Promise<boolean> {
  return orderAt(context, nodeId, (picture) => ({ type: 'vevavi.directExpandImage', ...picture, ...request }));
}

interface ToolPicture {
  sessionId: string;
  targetNodeId: string;
  sourceNodeId: string;
  sourceVersionId: string;
}

async function orderAt(
  { conversation, view, invoke }: VevaviContext,
  targetNodeId: string,
  make: (picture: ToolPicture) => RuntimeCommand,
): Promise<boolean> {
  if (!conversation) return false;
  const { id: sessionId, nodes, edges } = conversation;
  const target = nodes.find(({ id }) => id === targetNodeId);
  const tool = target && nodeDraft(target)?.apiTool;
  const picture = tool && pictureForTool(referenceNodes(targetNodeId, nodes, edges), tool.sourceVersionId);
  if (!picture) return false;
  view.update({ unusedToolDraftId: undefined });
  const { sourceNode, sourceItem } = picture;
  const sourceVersionId = sourceItem.assetRef!.versionId;
  const command = make({ sessionId, targetNodeId, sourceNodeId: sourceNode.id, sourceVersionId });
  return (await invoke(command, { failureTarget: { kind: 'card', nodeId: targetNodeId } })) !== undefined;
}

/** The mask is one of the cards that lead to the draft. */
export async function changeMask(
  context: VevaviContext,
  nodeId: string,
  { previousNodeId, nodeId: maskId }: { previousNodeId?: string; nodeId?: string },
): Promise<void> {
  const { conversation, invoke } = context;
  if (!conversation || previousNodeId === maskId) return;
  if (previousNodeId) {
    const relations = [{ source: previousNodeId, target: nodeId }];
    const done = await invoke({ type: 'vevavi.edge.disconnect', sessionId: conversation.id, relations });
    if (!done) return;
  }
  if (maskId) await connectNodes(context, [maskId], nodeId);
}
