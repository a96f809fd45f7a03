import type { Size } from '../../../shared/contracts/foundation.js';
import type { PageCommand } from '../../../shared/contracts/runtime-commands.js';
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
import type { VevaviContext } from '../context/vevavi-context.js';
import type { OpenTool } from '../context/vevavi-view.js';
import { markOrdered } from '../direct-generation/mark-ordered.js';
import { cardEntry } from '../direct-generation/use-card-entry.js';
import { connectNodes } from '../flow/use-node-connections.js';
import { nodeToolTitles } from '../node-tools/node-tool-titles.js';
import { nodeDraft, pictureForTool, transformableImageItem } from '../rules/node-content.js';
import { nodeElement } from '../rules/node-element.js';
import { referenceNodes } from '../rules/reference-nodes.js';

// What the bars at a card ask for. `invoke` tells of every failure, so each step goes on only with an answer.

/** Opens it at the picture. Until it is set to work it is only a way to look at that. */
export function openNodeTool({ conversation, view, stage }: VevaviContext, nodeId: string, tool: NodeTool): void {
  const source = conversation?.nodes.find(({ id }) => id === nodeId);
  const sourceVersionId = source && transformableImageItem(source)?.assetRef?.versionId;
  if (!sourceVersionId) return;
  // It takes the place of the prompt, which would lie there again after it.
  view.update({
    openTool: { tool, nodeId, sourceVersionId },
    dismissedBarNodeId: undefined,
    promptCalledAt: undefined,
  });
  // The button that was pressed has gone, and the keyboard would be nowhere.
  afterFrames(2, () => {
    const fields = stage.current?.querySelector('.tool-bar__fields');
    // Whoever is quick may write in one of them already.
    if (fields?.contains(document.activeElement)) return;
    fields?.querySelector<HTMLElement>('input, select')?.focus({ preventScroll: true });
  });
}

export function closeNodeTool({ view }: VevaviContext, nodeId: string): void {
  view.update({ openTool: undefined });
  nodeElement(nodeId)?.focus({ preventScroll: true });
}

/** The key under which the page keeps what is entered at a tool that has no card yet. */
export const openToolKey = ({ tool, nodeId }: OpenTool) => `${tool} ${nodeId}`;

/** The last picture that a free tool makes. */
let pictureAtWork: Promise<unknown> = Promise.resolve();

/** Most pictures are made at once. Who takes one back this soon wants to have it again with redo, and not its empty card. */
const soonMs = 1_000;
export const pictureSoonMade = (): Promise<unknown> =>
  Promise.race([pictureAtWork, new Promise((resolve) => setTimeout(resolve, soonMs))]);

/** Makes the card that is to get the new picture, and sets the tool to work for it. */
export function startNodeTool(...work: Parameters<typeof workForNewCard>): Promise<boolean> {
  const done = workForNewCard(...work);
  const [, { tool }] = work;
  if (!isPaidTool(tool)) pictureAtWork = done.catch(() => {});
  return done;
}

async function workForNewCard(
  context: VevaviContext,
  openTool: OpenTool,
  draftShape: Size | undefined,
  work: (draftId: string) => Promise<boolean>,
): Promise<boolean> {
  const { conversation, view, invoke, t } = context;
  const { tool, nodeId, sourceVersionId, maskNodeId } = openTool;
  if (!conversation) return false;
  const created = await invoke({
    type: 'vevavi.node.create',
    sessionId: conversation.id,
    kind: 'instruction',
    title: t(nodeToolTitles[tool]),
    draft: true,
    requestedKind: 'image',
    draftShape,
    sourceNodeIds: [nodeId, ...(maskNodeId ? [maskNodeId] : [])],
    ...(isPaidTool(tool)
      ? { draftApiTool: { kind: tool, sourceVersionId } }
      : { draftImageTransform: { mode: tool, sourceVersionId } }),
  });
  const draftId = created?.nodeIds?.[0];
  if (!draftId) return false;
  // Should it fail, the card still has the settings.
  const entry = cardEntry(draftId);
  entry.take(openToolKey(openTool));
  view.update({ workedForNodeId: draftId });
  view.selectNodes([draftId]);
  const isDone = await work(draftId).finally(() =>
    view.update((state) => (state.workedForNodeId === draftId ? { workedForNodeId: undefined } : {})),
  );
  if (isDone) entry.forget();
  return isDone;
}

export const isPaidTool = (tool: NodeTool): tool is 'remove-background' | 'expand-image' =>
  tool === 'remove-background' || tool === 'expand-image';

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
  targetNodeId: string,
  { sourceNode, sourceItem }: Pick<ImageTransformBarInput, 'sourceNode' | 'sourceItem'>,
  request: ImageTransformRequest,
): Promise<boolean> {
  const { conversation, invoke, view } = context;
  if (!conversation) return false;
  const command: PageCommand = {
    type: 'image.transform.run',
    sessionId: conversation.id,
    sourceNodeId: sourceNode.id,
    targetNodeId,
    versionId: sourceItem.assetRef!.versionId,
    ...request,
  };
  const isDone = (await invoke(command, { failureTarget: { kind: 'card', nodeId: targetNodeId } })) !== undefined;
  const known = new Set(conversation.nodes.map(({ id }) => id));
  const others = context.conversation?.nodes.filter(({ id }) => !known.has(id)).map(({ id }) => id) ?? [];
  // The bar of a single one would lie over its neighbours.
  if (request.pieces && others.length && view.getState().selectedNodeIds.join() === targetNodeId) {
    view.selectNodes([targetNodeId, ...others]);
  }
  return isDone;
}

export async function generateText(
  { conversation, agent, view, t }: VevaviContext,
  nodeId: string,
  { prompt, modelId }: { prompt: string; modelId: string },
): Promise<boolean> {
  const work = conversation && nodeWorkContext(conversation, [nodeId], t);
  if (!work) return false;
  markOrdered({ conversation, view });
  const generation = { kind: 'text', model: modelId } as const;
  return agent.sendPrompt({
    prompt: generationSettingsPrompt(prompt, generation),
    selectedNodeIds: [nodeId, ...work.references.map(({ token }) => token)],
    nodeWork: agentNodeTarget(work, generation, prompt),
    model: modelId,
  });
}

type PictureOrder =
  | ({ type: 'vevavi.directRemoveBackground' } & RemoveBackgroundRequest)
  | ({ type: 'vevavi.directExpandImage' } & ExpandImageRequest);

/** Orders the picture that a draft is for, from the one that its tool was opened for. */
export async function orderPicture(
  { conversation, view, invoke }: VevaviContext,
  targetNodeId: string,
  order: PictureOrder,
): Promise<boolean> {
  if (!conversation) return false;
  const { id: sessionId, nodes, edges } = conversation;
  const target = nodes.find(({ id }) => id === targetNodeId);
  const tool = target && nodeDraft(target)?.apiTool;
  const picture = tool && pictureForTool(referenceNodes(targetNodeId, nodes, edges), tool.sourceVersionId);
  if (!picture) return false;
  markOrdered({ conversation, view });
  const { sourceNode, sourceItem } = picture;
  const sourceVersionId = sourceItem.assetRef!.versionId;
  const command: PageCommand = { ...order, sessionId, targetNodeId, sourceNodeId: sourceNode.id, sourceVersionId };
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
