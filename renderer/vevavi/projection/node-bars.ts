import { resolveTovinAgentModel } from '../../../shared/agents/tovin-models.js';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { ActiveSession, AppSnapshot } from '../../../shared/contracts/application.js';
import type { ActiveVevavi, VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { CreativeNodeData } from '../context/creative-node-data.js';
import type { ExpandImageRequest, PaidImageInput, ReferenceInput } from '../context/node-bar-inputs.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import type { OpenTool, VevaviViewState } from '../context/vevavi-view.js';
import { isUnderWay } from '../direct-generation/paid-run.js';
import { withoutGenerationSettings } from '../node-tools/text-prompt.js';
import { turnBefore } from '../rules/agent-turns.js';
import {
  type DirectGenerationRunNodes,
  directGenerationRunForNode,
  runAheadOf,
} from '../rules/direct-generation-runs.js';
import { selectionKey } from '../rules/effective-selection.js';
import {
  isAudioGenerationNode,
  isDirectGenerationTargetNode,
  isTextGenerationNode,
  upstreamGenerationDrafts,
} from '../rules/generation-nodes.js';
import { currentRevision, nodeDraft, pictureForTool, transformableImageItem } from '../rules/node-content.js';
import { connectableTargetNodes, referenceNodes } from '../rules/reference-nodes.js';
import type { NodeCallbacks } from './node-callbacks.js';
import {
  cancelNodeTool,
  changeMask,
  closeNodeTool,
  expandImage,
  generateText,
  isPaidTool,
  openToolKey,
  removeBackground,
  runImageTransform,
  startNodeTool,
} from './node-tool-commands.js';

export type NodeBars = Pick<
  CreativeNodeData,
  | 'capabilityTools'
  | 'directGeneration'
  | 'textGeneration'
  | 'audioGeneration'
  | 'imageTransformDraft'
  | 'removeBackgroundDraft'
  | 'expandImageDraft'
>;

/** What the bars show, as it is when they are drawn. */
export interface NodeBarsScene
  extends Pick<ActiveVevavi, 'nodes' | 'edges'>,
    Pick<ActiveSession, 'runs' | 'openOrders' | 'modelId'>,
    Pick<AppSnapshot, 'providers' | 'activeAgentNodeIds'> {
  sessionId: string;
  balance?: number;
  view: Pick<
    VevaviViewState,
    | 'selectedNodeIds'
    | 'rubberBandActive'
    | 'rubberBandSelectionKey'
    | 'preview'
    | 'referenceGeneration'
    | 'dismissedBarNodeId'
    | 'dismissedImageToolDraftId'
    | 'openTool'
  >;
}

export interface NodeBarsInput {
  /** What the bars read when the user does something with them. */
  context: VevaviContext;
  scene: NodeBarsScene;
  node: VevaviNode;
  callbacks: NodeCallbacks;
  runNodes: DirectGenerationRunNodes;
}

/** A card selected alone, but not by a rubber band: that selects to move or group, not to work on one card. */
export function isBarEligible(nodeId: string, selectedNodeIds: string[], rubberBandSelectionKey?: string): boolean {
  return (
    selectedNodeIds.length === 1 &&
    selectedNodeIds[0] === nodeId &&
    selectionKey(selectedNodeIds) !== rubberBandSelectionKey
  );
}

/** The bars of the one selected card. Each shows while its input is there. */
export function nodeBars(input: NodeBarsInput): NodeBars {
  const { node } = input;
  const { selectedNodeIds, rubberBandActive, rubberBandSelectionKey, preview, referenceGeneration, ...view } =
    input.scene.view;
  if (selectedNodeIds.length !== 1 || selectedNodeIds[0] !== node.id || preview || referenceGeneration) return {};
  if (view.openTool?.nodeId === node.id) return openedToolBar(input, view.openTool);
  const dismissed = view.dismissedBarNodeId === node.id;
  const eligible = !rubberBandActive && isBarEligible(node.id, selectedNodeIds, rubberBandSelectionKey);
  return {
    ...(eligible && transformableImageItem(node) ? { capabilityTools: input.callbacks.capabilityTools } : {}),
    ...(eligible && !dismissed && generationBars(input)),
    ...(view.dismissedImageToolDraftId !== node.id && imageTransformBar(input)),
    ...(!dismissed && apiToolBars(input)),
  };
}

function generationBars(input: NodeBarsInput): NodeBars {
  const { scene, node, callbacks } = input;
  const { nodes, edges, sessionId } = scene;
  const { onDismiss } = callbacks.directGeneration;
  if (isDirectGenerationTargetNode(node)) {
    const references = referenceInput(input);
    return {
      directGeneration: {
        ...references,
        ...callbacks.directGeneration,
        balance: scene.balance,
        generationBlocked: upstreamGenerationDrafts(node.id, nodes, edges).length > 0,
        ...paidRunOf(input),
      },
    };
  }
  if (isTextGenerationNode(node)) return { textGeneration: textGenerationBar(input) };
  if (isAudioGenerationNode(node)) {
    return { audioGeneration: { sessionId, nodeId: node.id, onDismiss } };
  }
  return {};
}

function paidRunOf({ scene, node, runNodes }: NodeBarsInput) {
  const latest = directGenerationRunForNode(node.id, scene.runs, runNodes);
  const filledAt = nodeDraft(node) ? '' : (currentRevision(node)?.createdAt ?? '');
  // Nobody asks any more why the card was not filled once it is.
  const generationRun = latest?.status === 'failed' && latest.updatedAt < filledAt ? undefined : latest;
  const first = generationRun && runAheadOf(generationRun, scene.runs);
  const firstId = first && (runNodes.get(first.id) ?? first.vevaviNodeId);
  const openOrders = scene.openOrders?.filter(({ targetNodeId }) => targetNodeId === node.id) ?? [];
  return {
    generationRun,
    ...(first && { waitsFor: { card: scene.nodes.find(({ id }) => id === firstId) } }),
    openOrder: (openOrders.find(({ state }) => state === 'fetchable') ?? openOrders[0])?.state,
  };
}

function referenceInput({ scene, node, callbacks }: NodeBarsInput): ReferenceInput {
  const { nodes, edges } = scene;
  const references = referenceNodes(node.id, nodes, edges);
  const { onAddReference, onRemoveReference } = callbacks.directGeneration;
  return {
    node,
    referenceNodes: references,
    referenceCandidates: connectableTargetNodes({ nodeId: node.id, nodes, edges, referenceNodes: references }),
    onAddReference,
    onRemoveReference,
  };
}

function textGenerationBar(input: NodeBarsInput): NodeBars['textGeneration'] {
  const { context, scene, node, callbacks } = input;
  const { models, model } = scene.providers.tovin;
  const latest = latestRun(scene.runs, node.id, 'createdAt');
  const waitsForAgent = latest !== undefined && turnBefore(latest, scene.runs ?? []) !== undefined;
  const busy = waitsForAgent || (scene.activeAgentNodeIds?.includes(node.id) ?? false);
  return {
    ...referenceInput(input),
    models: models.length ? models : [{ id: model, label: model }],
    defaultModel: resolveTovinAgentModel(scene.modelId, model, models),
    historicalPrompt: latest && withoutGenerationSettings(latest.title),
    busy,
    waitsForAgent,
    onGenerate: (request) => generateText(context, node.id, request),
    run: busy && !isUnderWay(latest) ? conversationRun(scene.runs) : latest,
    onEntered: callbacks.directGeneration.onEntered,
    onDismiss: callbacks.directGeneration.onDismiss,
    onStop: callbacks.directGeneration.onStop,
  };
}

/** The run in which the agent answers the user now. It may work on any cards of the canvas. */
export const conversationRun = (runs: readonly AgentRun[] = []): AgentRun | undefined =>
  runs.find((run) => !run.vevaviNodeId && isUnderWay(run));

function latestRun(runs: AgentRun[] = [], nodeId: string, by: 'createdAt' | 'updatedAt'): AgentRun | undefined {
  return runs
    .filter(({ vevaviNodeId }) => vevaviNodeId === nodeId)
    .reduce<AgentRun | undefined>((latest, run) => (latest && latest[by] >= run[by] ? latest : run), undefined);
}

function imageTransformBar({ context, scene, node, callbacks }: NodeBarsInput): NodeBars {
  const transform = nodeDraft(node)?.imageTransform;
  const { nodes, edges, runs } = scene;
  const picture = transform && pictureForTool(referenceNodes(node.id, nodes, edges), transform.sourceVersionId);
  if (!picture) return {};
  return {
    imageTransformDraft: {
      entryKey: node.id,
      ...picture,
      transform,
      run: latestRun(runs, node.id, 'updatedAt'),
      onDismiss: () => context.view.update({ dismissedImageToolDraftId: node.id }),
      onCancel: () => void cancelNodeTool(context, { draft: node, source: picture.sourceNode }),
      onStop: callbacks.directGeneration.onStop,
      onGenerate: (request) => runImageTransform(context, node.id, picture, request),
    },
  };
}

/** The bar of a tool that was opened at a picture and has no card yet. */
function openedToolBar({ context, scene, node, callbacks }: NodeBarsInput, openTool: OpenTool): NodeBars {
  const { tool, sourceVersionId, maskNodeId } = openTool;
  const picture = pictureForTool([node], sourceVersionId);
  if (!picture) return {};
  const close = () => closeNodeTool(context, node.id);
  const start = (work: (draftId: string) => Promise<boolean>) => startNodeTool(context, openTool, work);
  const bar = { entryKey: openToolKey(openTool), ...picture, onDismiss: close, onCancel: close };
  if (!isPaidTool(tool)) {
    return {
      imageTransformDraft: {
        ...bar,
        transform: { mode: tool, sourceVersionId },
        onStop: callbacks.directGeneration.onStop,
        onGenerate: (request) => start((draftId) => runImageTransform(context, draftId, picture, request)),
      },
    };
  }
  const paid: PaidImageInput = {
    ...callbacks.directGeneration,
    ...bar,
    isOtherPicture: picture.sourceItem.assetRef?.versionId !== sourceVersionId,
    generationBlocked: false,
    balance: scene.balance,
  };
  if (tool === 'expand-image') {
    const onGenerate = (request: ExpandImageRequest) => start((draftId) => expandImage(context, draftId, request));
    return { expandImageDraft: { ...paid, onGenerate } };
  }
  const maskCandidates = scene.nodes.filter((each) => each !== node && canMask(each));
  return {
    removeBackgroundDraft: {
      ...paid,
      maskNode: maskCandidates.find(({ id }) => id === maskNodeId),
      maskCandidates,
      onMaskChange: (_previous, nodeId) => context.view.update({ openTool: { ...openTool, maskNodeId: nodeId } }),
      onGenerate: (request) => start((draftId) => removeBackground(context, draftId, request)),
    },
  };
}

function apiToolBars(input: NodeBarsInput): NodeBars {
  const { context, scene, node, callbacks } = input;
  const tool = nodeDraft(node)?.apiTool;
  const { nodes, edges } = scene;
  if (!tool) return {};
  const sources = referenceNodes(node.id, nodes, edges);
  const picture = pictureForTool(sources, tool.sourceVersionId);
  if (!picture) return {};
  const { sourceNode, sourceItem } = picture;
  const { onDismiss, onOpenMembership, onFetchPaid, onGiveUpPaid, onApprovalRespond, onStop } =
    callbacks.directGeneration;
  const paid: PaidImageInput = {
    entryKey: node.id,
    sourceNode,
    sourceItem,
    isOtherPicture: sourceItem.assetRef?.versionId !== tool.sourceVersionId,
    generationBlocked: upstreamGenerationDrafts(node.id, nodes, edges).length > 0,
    ...paidRunOf(input),
    onDismiss,
    onCancel: () => void cancelNodeTool(context, { draft: node, source: sourceNode }),
    onOpenMembership,
    onFetchPaid,
    onGiveUpPaid,
    onApprovalRespond,
    onStop,
    balance: scene.balance,
  };
  if (tool.kind === 'expand-image') {
    return { expandImageDraft: { ...paid, onGenerate: (request) => expandImage(context, node.id, request) } };
  }
  const maskCandidates = nodes.filter((each) => each !== node && each !== sourceNode && canMask(each));
  return {
    removeBackgroundDraft: {
      ...paid,
      maskNode: maskCandidates.find((each) => sources.includes(each)),
      maskCandidates,
      onMaskChange: (previousNodeId, nodeId) => void changeMask(context, node.id, { previousNodeId, nodeId }),
      onGenerate: (request) => removeBackground(context, node.id, request),
    },
  };
}

const canMask = ({ kind, data }: VevaviNode): boolean =>
  kind !== 'group' &&
  kind !== 'operation' &&
  (data.items?.some(({ kind, assetRef }) => kind === 'image' && assetRef?.versionId) ?? false);
