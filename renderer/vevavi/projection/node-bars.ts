/*
 * Decides which bars lie at the one selected card and builds the input for each. What they show
 * comes from the scene, while what they do goes through the context. `nodeBars` first looks for a
 * tool opened at the card, which takes the place of everything else, and otherwise joins the
 * generation bar with the bar of a draft's own tool. An opened tool and the tool of a draft are
 * both brought into the same `ShownTool` form, so that `toolBar` need not know whether a card for
 * the new picture exists yet.
 */
import { resolveTovinAgentModel } from '../../../shared/agents/tovin-models.js';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { ActiveSession, AppSnapshot } from '../../../shared/contracts/application.js';
import type { Size } from '../../../shared/contracts/foundation.js';
import type { ActiveVevavi, VevaviNode } from '../../../shared/contracts/vevavi.js';
import { withoutGenerationSettings } from '../../agent/references/node-work.js';
import type {
  ExpandImageRequest,
  NodeBars,
  NodeTool,
  PaidImageInput,
  RemoveBackgroundBarInput,
} from '../context/node-bar-inputs.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import type { OpenTool, VevaviViewState } from '../context/vevavi-view.js';
import { storeTextOrder } from '../direct-generation/store-entries.js';
import { asksForSame, initialTextPrompt } from '../node-tools/text-prompt.js';
import { turnBefore } from '../rules/agent-turns.js';
import { cardOfRun, directGenerationRunForNode, isUnderWay, runAheadOf } from '../rules/direct-generation-runs.js';
import { selectionKey } from '../rules/effective-selection.js';
import {
  isAudioGenerationNode,
  isDirectGenerationTargetNode,
  isTextGenerationNode,
  upstreamGenerationDrafts,
} from '../rules/generation-nodes.js';
import { currentRevision, nodeDraft, pictureForTool, transformableImageItem } from '../rules/node-content.js';
import { connectableTargetNodes, referenceNodes } from '../rules/reference-nodes.js';
import { barCallbacks } from './node-callbacks.js';
import {
  cancelNodeTool,
  changeMask,
  closeNodeTool,
  generateText,
  isPaidTool,
  openNodeTool,
  openToolKey,
  orderPicture,
  runImageTransform,
  startNodeTool,
} from './node-tool-commands.js';

/** What the bars show, as it is when they are drawn. */
export interface NodeBarsScene
  extends Pick<ActiveVevavi, 'nodes' | 'edges'>,
    Pick<ActiveSession, 'runs' | 'openOrders' | 'modelId'>,
    Pick<AppSnapshot, 'providers' | 'activeAgentNodeIds'> {
  sessionId: string;
  balance?: number;
  view: Pick<VevaviViewState, keyof ReturnType<typeof viewForBars>>;
}

/**
 * The type of `view` in the scene is derived from this result, so a field has to be added here
 * before a bar can read it.
 */
export const viewForBars = (state: VevaviViewState) => ({
  selectedNodeIds: state.selectedNodeIds,
  rubberBandActive: state.rubberBandActive,
  rubberBandSelectionKey: state.rubberBandSelectionKey,
  preview: state.preview,
  dismissedBarNodeId: state.dismissedBarNodeId,
  openTool: state.openTool,
  workedForNodeId: state.workedForNodeId,
});

export interface NodeBarsInput {
  /** What the bars read when the user does something with them. */
  context: VevaviContext;
  scene: NodeBarsScene;
  node: VevaviNode;
}

type Card = NodeBarsInput & { callbacks: ReturnType<typeof barCallbacks> };

/** A card selected alone, but not by a rubber band: that selects to move or group, not to work on one card. */
export function isBarEligible(nodeId: string, selectedNodeIds: string[], rubberBandSelectionKey?: string): boolean {
  return selectionKey(selectedNodeIds) === nodeId && nodeId !== rubberBandSelectionKey;
}

/** The bars of the one selected card. Each shows while its input is there. */
export function nodeBars(input: NodeBarsInput): NodeBars {
  const { context, node } = input;
  const { selectedNodeIds, rubberBandActive, rubberBandSelectionKey, preview, ...view } = input.scene.view;
  // A preview hides all bars, even those of an opened tool.
  if (selectedNodeIds.length !== 1 || selectedNodeIds[0] !== node.id || preview) return {};
  const card = { ...input, callbacks: barCallbacks(context, node.id) };
  // An opened tool returns early, so neither a rubber band nor an earlier dismissal hides it. If
  // its picture is not found, the card shows no bar at all.
  if (view.openTool?.nodeId === node.id) return toolBar(card, openedTool(card, view.openTool));
  const dismissed = view.dismissedBarNodeId === node.id;
  const eligible = !rubberBandActive && isBarEligible(node.id, selectedNodeIds, rubberBandSelectionKey);
  // A condition that is false spreads to nothing. Dismissal takes away the generation bar and the
  // draft's tool bar but leaves `onOpenTool`, and the draft's tool bar does not ask for
  // `eligible`, so it also shows after a rubber band.
  return {
    ...(eligible && transformableImageItem(node) && { onOpenTool: (tool) => openNodeTool(context, node.id, tool) }),
    ...(eligible && !dismissed && generationBars(card)),
    ...(!dismissed && toolBar(card, toolOfDraft(card))),
  };
}

function generationBars(card: Card): NodeBars {
  const { scene, node, callbacks } = card;
  if (isDirectGenerationTargetNode(node)) {
    return {
      directGeneration: { ...referenceInput(card), ...callbacks, balance: scene.balance, ...paidRunOf(card) },
    };
  }
  if (isTextGenerationNode(node)) return { textGeneration: textGenerationBar(card) };
  if (!isAudioGenerationNode(node)) return {};
  return { audioGeneration: { sessionId: scene.sessionId, node, onDismiss: callbacks.onDismiss } };
}

/**
 * Used for direct generation and for the tool of a draft, so both tell alike of failures, waiting
 * and open orders.
 */
function paidRunOf({ scene, node }: NodeBarsInput) {
  const latest = directGenerationRunForNode(node.id, scene.runs);
  // Times are compared as strings. For a filled card, a run that failed at 10:00 is dropped when
  // the current revision was made at 10:05, but stays when that is from 09:55.
  const filledAt = nodeDraft(node) ? '' : (currentRevision(node)?.createdAt ?? '');
  // Nobody asks any more why the card was not filled once it is.
  const generationRun = latest?.status === 'failed' && latest.updatedAt < filledAt ? undefined : latest;
  // Looked up from the run that is left: if a failed one was dropped above, there is nothing to
  // wait for either.
  const first = generationRun && runAheadOf(generationRun, scene.runs);
  const firstId = first && cardOfRun(first);
  const openOrders = scene.openOrders?.filter(({ targetNodeId }) => targetNodeId === node.id) ?? [];
  // `waitsFor` is there even if the card of the run ahead is not among the nodes; then its `card`
  // is undefined. Among several open orders a fetchable one goes first, because `openOrder` can
  // tell of one state alone.
  return {
    generationBlocked: upstreamGenerationDrafts(node.id, scene.nodes, scene.edges).length > 0,
    generationRun,
    ...(first && { waitsFor: { card: scene.nodes.find(({ id }) => id === firstId) } }),
    openOrder: (openOrders.find(({ state }) => state === 'fetchable') ?? openOrders[0])?.state,
  };
}

function referenceInput({ scene: { nodes, edges }, node }: NodeBarsInput) {
  const references = referenceNodes(node.id, nodes, edges);
  return {
    node,
    referenceNodes: references,
    referenceCandidates: connectableTargetNodes({ nodeId: node.id, nodes, edges, referenceNodes: references }),
  };
}

function textGenerationBar(card: Card): NodeBars['textGeneration'] {
  const { context, scene, node, callbacks } = card;
  const { models, model } = scene.providers.tovin;
  // By creation, so that an older order that was updated later does not take the place of the
  // newest one.
  const latest = latestRun(scene.runs, node.id, 'createdAt');
  const waitsForAgent = latest !== undefined && turnBefore(latest, scene.runs ?? []) !== undefined;
  const busy = waitsForAgent || (scene.activeAgentNodeIds?.includes(node.id) ?? false);
  const historicalPrompt = latest && withoutGenerationSettings(latest.title);
  // How an order has ended says nothing of other words, as after undo.
  const ownRun = latest && (isUnderWay(latest) || asksForSame(node, latest)) ? latest : undefined;
  // With an empty model list the provider's own model is the one choice. If the card is busy
  // though its latest run is not under way, `run` comes from the conversation instead, which can
  // work on this card without a run of its own.
  return {
    ...referenceInput(card),
    ...callbacks,
    models: models.length ? models : [{ id: model, label: model }],
    defaultModel: resolveTovinAgentModel(scene.modelId, model, models),
    historicalPrompt,
    busy,
    waitsForAgent,
    async onGenerate(request) {
      // Worked out from the card as it was drawn, before the new words are stored.
      const before = initialTextPrompt(node, historicalPrompt);
      // Awaited, so the order goes out after its words are stored, and not at all if storing
      // throws.
      await storeTextOrder(context, node.id, { prompt: request.prompt, before });
      return generateText(context, node.id, request);
    },
    run: busy && !isUnderWay(latest) ? conversationRun(scene.runs) : ownRun,
  };
}

/** The run in which the agent answers the user now. It may work on any cards of the canvas. */
export const conversationRun = (runs: readonly AgentRun[] = []): AgentRun | undefined =>
  runs.find((run) => !run.vevaviNodeId && isUnderWay(run));

function latestRun(runs: AgentRun[] = [], nodeId: string, by: 'createdAt' | 'updatedAt'): AgentRun | undefined {
  // On equal times the run that comes first in the list stays: of times 5, 9 and 9 it answers the
  // first 9.
  return runs
    .filter(({ vevaviNodeId }) => vevaviNodeId === nodeId)
    .reduce<AgentRun | undefined>((latest, run) => (latest && latest[by] >= run[by] ? latest : run), undefined);
}

/** A tool with its picture: opened at that, or with a card of its own. */
interface ShownTool
  extends Pick<PaidImageInput, 'entryKey' | 'isAtWork' | 'generationBlocked' | 'onDismiss' | 'onCancel'> {
  tool: NodeTool;
  /**
   * The version that the tool was set to. The picture found may have another one, which `toolBar`
   * passes on as `isOtherPicture`.
   */
  sourceVersionId: string;
  run?: AgentRun;
  picture: NonNullable<ReturnType<typeof pictureForTool>>;
  /**
   * Asked about the mask candidates alone. An opened tool compares with the id kept in the view, a
   * draft looks among its references.
   */
  isMask(node: VevaviNode): boolean;
  onMaskChange: RemoveBackgroundBarInput['onMaskChange'];
  /** Has the work done for the card that is to get the new picture, which has this shape. */
  forCard(shape: Size | undefined, work: (draftId: string) => Promise<boolean>): Promise<boolean>;
}

function openedTool({ context, node }: Card, openTool: OpenTool): ShownTool | undefined {
  const { tool, sourceVersionId, maskNodeId } = openTool;
  // Searched in the card itself, as there is no draft yet whose references could lead to the
  // picture.
  const picture = pictureForTool([node], sourceVersionId);
  const close = () => closeNodeTool(context, node.id);
  return (
    picture && {
      tool,
      sourceVersionId,
      picture,
      entryKey: openToolKey(openTool),
      generationBlocked: false,
      onDismiss: close,
      onCancel: close,
      isMask: ({ id }) => id === maskNodeId,
      // Until there is a card, the mask is kept in the view alone, so no earlier connection has to
      // be undone and the previous id is not needed.
      onMaskChange: (_previous, nodeId) => context.view.update({ openTool: { ...openTool, maskNodeId: nodeId } }),
      // Creates the card first and then calls `work` with its id; the shape goes into the new
      // draft.
      forCard: (shape, work) => startNodeTool(context, openTool, shape, work),
    }
  );
}

function toolOfDraft(card: Card): ShownTool | undefined {
  const { context, scene, node, callbacks } = card;
  const { imageTransform, apiTool } = nodeDraft(node) ?? {};
  // Both kinds of settings carry a source version. If a draft had both, the image transform would
  // win here and in the next line.
  const { sourceVersionId } = imageTransform ?? apiTool ?? {};
  const tool = imageTransform?.mode ?? apiTool?.kind;
  if (!tool || !sourceVersionId) return undefined;
  const sources = referenceNodes(node.id, scene.nodes, scene.edges);
  const picture = pictureForTool(sources, sourceVersionId);
  return (
    picture && {
      tool,
      sourceVersionId,
      picture,
      entryKey: node.id,
      isAtWork: scene.view.workedForNodeId === node.id,
      run: latestRun(scene.runs, node.id, 'updatedAt'),
      ...paidRunOf(card),
      onDismiss: callbacks.onDismiss,
      onCancel: () => void cancelNodeTool(context, { draft: node, source: picture.sourceNode }),
      // The source picture is a reference as well and would pass this test, but `toolBar` has
      // already left it out of the candidates.
      isMask: (each) => sources.includes(each),
      onMaskChange: (previousNodeId, nodeId) => void changeMask(context, node.id, { previousNodeId, nodeId }),
      // The draft is already there with its shape, so the work starts at once.
      forCard: (_shape, work) => work(node.id),
    }
  );
}

function toolBar({ context, scene, node, callbacks }: Card, shown: ShownTool | undefined): NodeBars {
  if (!shown) return {};
  // These fields are taken out since each bar gets them in its own form; the rest goes on to the
  // bar unchanged.
  const { tool, sourceVersionId, picture, isMask, onMaskChange, forCard, ...state } = shown;
  // The order matters: `state` comes after `callbacks`, so the `onDismiss` of an opened tool
  // closes that tool instead of dismissing the card's bar.
  const bar = { ...callbacks, ...state, ...picture };
  // Also narrows the type: past this block `tool` is one of the two paid ones, and after the
  // branch for expanding it can be nothing but removing the background.
  if (!isPaidTool(tool)) {
    return {
      imageTransformDraft: {
        ...bar,
        transform: { mode: tool, sourceVersionId },
        onGenerate: (request, size) =>
          forCard(shapeOf(size), (draftId) => runImageTransform(context, draftId, picture, request)),
      },
    };
  }
  const isOtherPicture = picture.sourceItem.assetRef?.versionId !== sourceVersionId;
  const paid = { ...bar, isOtherPicture, balance: scene.balance };
  if (tool === 'expand-image') {
    // The request has the new width and height, so it also gives the shape of the card.
    const onGenerate = (request: ExpandImageRequest) =>
      forCard(shapeOf(request), (draftId) =>
        orderPicture(context, draftId, { type: 'vevavi.directExpandImage', ...request }),
      );
    return { expandImageDraft: { ...paid, onGenerate } };
  }
  // Neither the card itself nor the source of the picture can be its own mask.
  const maskCandidates = scene.nodes.filter((each) => each !== node && each !== picture.sourceNode && canMask(each));
  return {
    removeBackgroundDraft: {
      ...paid,
      maskNode: maskCandidates.find(isMask),
      maskCandidates,
      onMaskChange,
      // The result is to have the shape of its source, so the new card takes that of the source
      // item.
      onGenerate: (request) =>
        forCard(shapeOf(picture.sourceItem), (draftId) =>
          orderPicture(context, draftId, { type: 'vevavi.directRemoveBackground', ...request }),
        ),
    },
  };
}

/**
 * Both sides are needed: 640 by 0, or a missing height, gives undefined rather than half a shape.
 */
const shapeOf = ({ width, height }: Partial<Size>): Size | undefined =>
  width && height ? { width, height } : undefined;

const canMask = ({ data }: VevaviNode): boolean =>
  data.items?.some(({ kind, assetRef }) => kind === 'image' && assetRef?.versionId) ?? false;
