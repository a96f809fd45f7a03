import { randomUUID } from 'node:crypto';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import type { VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import type { VevaviChange } from '../../../shared/contracts/vevavi-document.js';
import { withoutFileEnding } from '../../../shared/files/without-file-ending.js';
import { draftCardSize } from '../../../shared/vevavi/vevavi-node-geometry.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import { assertArtifactFileMatches } from '../../project-folder/asset-file-guards.js';
import { withCopiesAhead } from '../../project-folder/copies-ahead.js';
import { isStoredArtifact } from '../artifact-store/artifact-keys.js';
import type { ArtifactVersionMetadata } from '../assets/artifact-version.js';
import type { ConversationTimelineService } from '../conversation/conversation-timeline-service.js';
import { changedVevaviNodeUpserts } from '../vevavi/application/changed-vevavi-node-upserts.js';
import { groupByPlace } from '../vevavi/application/group-by-place.js';
import { layOnTop } from '../vevavi/application/lay-on-top.js';
import { shownEdgeChanges } from '../vevavi/application/shown-edge-changes.js';
import type { MutateVevavi, VevaviChangeContext } from '../vevavi/application/vevavi-mutation-coordinator.js';
import type { VevaviRelationService } from '../vevavi/application/vevavi-relation-service.js';
import type { VevaviRevisionService } from '../vevavi/application/vevavi-revision-service.js';
import type { VevaviTrashRestoreService } from '../vevavi/application/vevavi-trash-restore-service.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import { isTitledByPrompt } from '../vevavi/domain/vevavi-node-text.js';
import { unfolded } from '../vevavi/layout/vevavi-group-frames.js';
import { estimateVevaviNodeSize } from '../vevavi/layout/vevavi-node-size.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import type { VevaviFileBindingService } from '../vevavi-files/vevavi-file-binding-service.js';
import type { ProjectArtifactDeliveryService } from './project-artifact-delivery-service.js';
import type { CompletedProjectDelivery } from './project-file-delivery.js';

export interface AgentCollectionDeliveryOptions {
  /** The title of a single item; several are called by their own names. */
  title: string;
  description: string;
  /** Finished files, each with its path and digest. */
  items: readonly ArtifactItem[];
  /** One id for each file, where somebody has looked at them. */
  verificationIds?: readonly string[];
  provider: string;
  sourceNodeIds?: readonly string[];
  /**
   * Set for what was paid for: sources that are gone, or that the target leads to, are left out instead of refusing it.
   */
  leavesOutLostSources?: boolean;
  /**
   * Gets the first item if it is still on the canvas, unless somebody has written on it and a medium would replace that.
   * Everything else gets cards of its own.
   */
  targetNodeId?: string;
  /** Where the first item goes, a target too. Asked when nothing else can change the canvas any more. */
  choosePlace?: () => Point | undefined;
  /** What the target goes on asking for, instead of what it has asked for before. Asked as late. */
  asksNext?: () => Pick<VevaviNodeData, 'prompt' | 'nextGeneration'>;
  /** See `VevaviChangeSteps`. */
  undoneWith?: string;
  orderedAt?: string;
  /** Set when the new title counts although the target has one. */
  replaceTargetTitle?: boolean;
  agentRunId?: string;
  /** The run is that of a tool with which the user works, so undo counts it among the user's steps. */
  isStepOfUser?: boolean;
  /** The user has ordered it at the target. */
  isOfCard?: boolean;
  externalExecutionId?: string;
  parameters?: Record<string, unknown>;
  /** What it was made from; otherwise the last message of the user. */
  prompt?: string;
  /** What the conversation shows for it. */
  event?: string;
  /** Where the items come from, for those who follow their versions. */
  origin?: Pick<ArtifactVersionMetadata, 'agentToolCallId' | 'parentItemIds' | 'relation'>;
}

/** What is on the canvas. */
export interface PlacedCollection {
  /** One for each item. */
  nodeIds: string[];
  /** The items with their versions. */
  items: ArtifactItem[];
  /** The sources with which the delivery has connected its cards. */
  connectedSourceNodeIds: string[];
}

export interface AgentCollectionDelivery extends PlacedCollection {
  nodeId: string;
  projectFiles: CompletedProjectDelivery[];
}

export interface PiArtifactCollectionDeliveryDependencies {
  documents: VevaviDocumentRepository;
  mutateVevavi: MutateVevavi;
  unitOfWork: UnitOfWork;
  trashRestore: Pick<VevaviTrashRestoreService, 'restore'>;
  revisions: Pick<VevaviRevisionService, 'asAgent'>;
  relations: Pick<VevaviRelationService, 'planConnections'>;
  files: Pick<VevaviFileBindingService, 'bind'>;
  timeline: Pick<ConversationTimelineService, 'listText' | 'addSystemEvent'>;
  projectFiles: Pick<
    ProjectArtifactDeliveryService,
    'prepareProjectArtifactDeliveries' | 'syncGeneratedArtifactsToProject'
  >;
  host: Pick<
    VevaviHost,
    | 'getVevaviId'
    | 'resolveSemanticSourceNodeIds'
    | 'nextResultPositions'
    | 'insertNode'
    | 'insertEdge'
    | 'recordArtifactVersion'
    | 'measuredVevaviNodeSizes'
    | 'vevaviWorkspace'
    | 'copy'
  >;
  /** Refuses a draft that these sources may not fill. */
  assertDraftTakes(vevaviId: string, targetNodeId: string, sourceNodeIds: readonly string[]): void;
}

/** What is known before the canvas is touched. */
interface PlannedDelivery {
  sessionId: string;
  vevaviId: string;
  options: AgentCollectionDeliveryOptions;
  sourceNodeIds: string[];
  targetNodeId?: string;
  newSourceNodeIds: string[];
  prompt: string;
}

interface Placed {
  nodeId: string;
  item: ArtifactItem;
}

/** Puts finished files on the canvas: into the card that asked for them, or as new cards beside their sources. */
export class PiArtifactCollectionDeliveryService {
  readonly #deps: PiArtifactCollectionDeliveryDependencies;

  constructor(deps: PiArtifactCollectionDeliveryDependencies) {
    this.#deps = deps;
  }

  /**
   * Cards, versions and files appear together, or nothing does. `beforeCommit` belongs to the same change. When the copy in
   * the project folder fails afterwards, this throws although the cards are there; the next start copies it.
   */
  async deliver(
    sessionId: string,
    options: AgentCollectionDeliveryOptions,
    beforeCommit?: (delivery: PlacedCollection) => void,
  ): Promise<AgentCollectionDelivery> {
    const { host, timeline, projectFiles } = this.#deps;
    const { items, event } = options;
    if (items.length === 0) throw new Error('No Artifacts are available for delivery');
    const workspace = host.vevaviWorkspace(host.getVevaviId(sessionId));
    const files = workspace ? items.flatMap(({ localPath }) => localPath ?? []) : [];
    const projectRoot = workspace?.projectRoot ?? '';
    const unchanging = files.filter(isStoredArtifact);
    const placed = await withCopiesAhead({ files, unchanging, projectRoot }, () => {
      const put = () => this.#putOnVevavi(sessionId, options, beforeCommit);
      const draftId = this.#findTrashedDraft(host.getVevaviId(sessionId), options);
      if (!draftId) return put();
      const putBack = () => {
        this.#deps.trashRestore.restore(sessionId, [draftId], { isByItself: true });
        return put();
      };
      return this.#deps.revisions.asAgent(() => this.#deps.unitOfWork.run(putBack));
    });
    const copied = await projectFiles.syncGeneratedArtifactsToProject(sessionId, placed.items);
    if (event) timeline.addSystemEvent(sessionId, event);
    return { ...placed, nodeId: placed.nodeIds[0]!, projectFiles: copied };
  }

  /** Comes back for what was ordered for it: restored later, it would be empty, and paid for again. */
  #findTrashedDraft(
    vevaviId: string,
    { externalExecutionId, targetNodeId }: AgentCollectionDeliveryOptions,
  ): string | undefined {
    if (!externalExecutionId || !targetNodeId) return undefined;
    const target = this.#deps.documents.findDocumentNode(vevaviId, targetNodeId);
    return target?.trashedAt && target.data.draft ? target.id : undefined;
  }

  #putOnVevavi(
    sessionId: string,
    options: AgentCollectionDeliveryOptions,
    beforeCommit?: (delivery: PlacedCollection) => void,
  ): PlacedCollection {
    for (const item of options.items) assertArtifactFileMatches(item);
    const { mutateVevavi, projectFiles } = this.#deps;
    const delivery = this.#plan(sessionId, options);
    let collection!: PlacedCollection;
    mutateVevavi({
      vevaviId: delivery.vevaviId,
      plan: (document) => document.revise(),
      reason: this.#reasonOf(delivery),
      undoneWith: options.undoneWith,
      orderedAt: options.orderedAt,
      ...(options.agentRunId && { comesByItself: true, isByAgent: !options.isStepOfUser }),
      write: (_plan, context) => {
        const { placed, changes } = this.#write(delivery, context);
        collection = {
          nodeIds: placed.map(({ nodeId }) => nodeId),
          items: placed.map(({ item }) => item),
          connectedSourceNodeIds: delivery.targetNodeId ? delivery.newSourceNodeIds : delivery.sourceNodeIds,
        };
        projectFiles.prepareProjectArtifactDeliveries(sessionId, collection.items);
        beforeCommit?.(collection);
        return changes;
      },
    });
    return collection;
  }

  /** A picture tool is named by what the user has done with it. */
  #reasonOf({ vevaviId, targetNodeId }: PlannedDelivery): string {
    const { documents, host } = this.#deps;
    const target = targetNodeId ? documents.findActiveDocumentNode(vevaviId, targetNodeId) : undefined;
    const mode = target?.data.draft?.imageTransform?.mode;
    return host.copy(mode ? `vevavi.reason.picture.${mode}` : 'vevavi.reason.deliverAgentArtifact');
  }

  #plan(sessionId: string, options: AgentCollectionDeliveryOptions): PlannedDelivery {
    const { documents, relations, timeline, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionId);
    const sourceNodeIds = this.#resolveSources(vevaviId, options);
    const named = options.targetNodeId && documents.findActiveDocumentNode(vevaviId, options.targetNodeId);
    const target = named && !wouldReplaceText(named, options.items[0]!) ? named : undefined;
    const wanted = target ? sourceNodeIds.filter((source) => source !== target.id) : [];
    const lastWish = timeline.listText(sessionId).findLast(({ role }) => role === 'user');
    return {
      sessionId,
      vevaviId,
      options,
      sourceNodeIds,
      targetNodeId: target ? target.id : undefined,
      newSourceNodeIds: target
        ? relations
            .planConnections(
              vevaviId,
              wanted.map((source) => ({ source, target: target.id })),
            )
            .map(({ source }) => source)
        : [],
      prompt: options.prompt ?? lastWish?.content ?? options.description,
    };
  }

  #resolveSources(
    vevaviId: string,
    { sourceNodeIds = [], leavesOutLostSources, targetNodeId: target }: AgentCollectionDeliveryOptions,
  ): string[] {
    const { relations, documents, host } = this.#deps;
    if (!leavesOutLostSources) return host.resolveSemanticSourceNodeIds(vevaviId, sourceNodeIds);
    const present = sourceNodeIds.filter((id) => documents.findActiveDocumentNode(vevaviId, id));
    const leadsToTarget = (source: string) => {
      try {
        relations.planConnections(vevaviId, [{ source, target: target! }]);
        return true;
      } catch {
        return false; // it closes a circle
      }
    };
    const sources = host.resolveSemanticSourceNodeIds(vevaviId, present);
    return target && documents.findActiveDocumentNode(vevaviId, target)
      ? sources.filter((source) => source !== target && leadsToTarget(source))
      : sources;
  }

  #write(
    delivery: PlannedDelivery,
    { before, fileJournal }: VevaviChangeContext,
  ): { placed: Placed[]; changes: VevaviChange[] } {
    const { documents, files, host, assertDraftTakes } = this.#deps;
    const { sessionId, vevaviId, options, sourceNodeIds, targetNodeId, newSourceNodeIds, prompt } = delivery;
    const edges = documents.listDocumentEdges(vevaviId);
    const earlierTitle = targetNodeId && documents.findActiveDocumentNode(vevaviId, targetNodeId)?.data.title;
    if (targetNodeId) {
      for (const source of newSourceNodeIds) host.insertEdge(vevaviId, source, targetNodeId);
      const isDraft = documents.findActiveDocumentNode(vevaviId, targetNodeId)?.data.draft !== undefined;
      if (isDraft) assertDraftTakes(vevaviId, targetNodeId, sourceNodeIds);
    }

    const chosenPlace = options.choosePlace?.();
    const places = chosenPlace ? [chosenPlace] : this.#placesOf(delivery);
    const sizeOfFirst = this.#sizeOfFirst(delivery);
    const placed = options.items.map((item, index): Placed => {
      const isTarget = index === 0 && targetNodeId !== undefined;
      const nodeId = isTarget ? targetNodeId : randomUUID();
      const versioned = this.#recordVersion(delivery, nodeId, item, options.verificationIds?.[index]);
      const place = places[index]!;
      if (isTarget) this.#fill(delivery, nodeId, versioned, place);
      else {
        const data = this.#nodeData(options, versioned, sizeOfFirst);
        host.insertNode({ vevaviId, id: nodeId, kind: 'artifact', ...place, data });
      }
      for (const source of sourceNodeIds) if (source !== nodeId) host.insertEdge(vevaviId, source, nodeId);
      return { nodeId, item: versioned };
    });
    for (const { nodeId, item } of placed) {
      const { provider, parameters = {}, externalExecutionId, agentRunId } = options;
      files.bind({
        sessionId,
        nodeId,
        item,
        origin: 'agent',
        recipe: { provider, prompt, parameters, ...(externalExecutionId && { externalExecutionId }) },
        sourceNodeIds,
        agentRunId,
        ...(nodeId === targetNodeId && { earlierTitle }),
        fileJournal,
      });
    }
    const madeIds = placed.flatMap(({ nodeId }) => (nodeId === targetNodeId ? [] : nodeId));
    const made = documents.findDocumentNodes(vevaviId, madeIds);
    const target = before.nodes.find(({ id }) => id === targetNodeId);
    // Results belong together, also in a folded group, and to no other one in which they lie for want of room.
    const group = before.nodes.filter(({ id }) => id === target?.groupId).map(unfolded);
    const regroupedIds = groupByPlace(this.#deps, vevaviId, { nodes: group, cards: made });
    const raisedIds = layOnTop(documents, vevaviId, { nodeIds: madeIds });
    const nodes = documents.listActiveDocumentNodes(vevaviId);
    const changes = [
      ...changedVevaviNodeUpserts(documents, vevaviId, [
        ...placed.map(({ nodeId }) => nodeId),
        ...regroupedIds,
        ...raisedIds,
      ]),
      ...shownEdgeChanges({ nodes: before.nodes, edges }, { nodes, edges: documents.listDocumentEdges(vevaviId) }),
    ];
    return { placed, changes };
  }

  #placesOf(delivery: PlannedDelivery): Point[] {
    const { vevaviId, options, sourceNodeIds, targetNodeId: firstNodeId } = delivery;
    const { items, isOfCard } = options;
    const size = this.#sizeOfFirst(delivery);
    const sizes = items.map((item) =>
      estimateVevaviNodeSize({ kind: 'artifact', data: this.#nodeData(options, item, size) }),
    );
    return this.#deps.host.nextResultPositions(vevaviId, sizes, { sourceNodeIds, firstNodeId, isOfCard });
  }

  /** The user may have enlarged the card of the first item. Results that are to be compared are as large. */
  #sizeOfFirst({ vevaviId, options, targetNodeId }: PlannedDelivery): Partial<VevaviNodeData> {
    const target = targetNodeId ? this.#deps.documents.findActiveDocumentNode(vevaviId, targetNodeId) : undefined;
    const { width, height, resizeMode } = this.#nodeData(options, options.items[0]!, target?.data);
    return { ...(width && { width }), ...(height && { height }), ...(resizeMode && { resizeMode }) };
  }

  #recordVersion(
    { sessionId, options, sourceNodeIds }: PlannedDelivery,
    vevaviNodeId: string,
    item: ArtifactItem,
    verificationId: string | undefined,
  ) {
    const { provider, agentRunId, externalExecutionId, parameters, description } = options;
    const metadata = {
      provider,
      agentRunId,
      externalExecutionId,
      parameters,
      sourceNodeIds,
      verificationId,
      description,
      ...options.origin,
    };
    return this.#deps.host.recordArtifactVersion({ sessionId, vevaviNodeId, item, metadata });
  }

  #fill({ vevaviId, options }: PlannedDelivery, nodeId: string, item: ArtifactItem, place: Point): void {
    const { documents } = this.#deps;
    const target = documents.findActiveDocumentNode(vevaviId, nodeId);
    if (!target) throw new Error('Target Node does not exist');
    const { prompt, nextGeneration, ...others } = target.data;
    const kept = options.asksNext ? { ...others, ...options.asksNext() } : target.data;
    const data = this.#nodeData(options, item, kept);
    documents.updateNodeDocument(vevaviId, nodeId, { ...target, ...place, kind: 'artifact', data });
  }

  #nodeData(
    { title, description, items, replaceTargetTitle, agentRunId }: AgentCollectionDeliveryOptions,
    item: ArtifactItem,
    target: Partial<VevaviNodeData> = {},
  ): VevaviNodeData {
    const { draft: filled, ...kept } = target;
    // The draft of a tool is called by the name of the tool, which says nothing of the picture.
    const isOfTool = Boolean(filled?.imageTransform ?? filled?.apiTool);
    // One that tells what the earlier picture showed follows the new one. Any other somebody has given.
    const isOfPrompt = Boolean(target.items?.length) && isTitledByPrompt(target);
    const isKept = !replaceTargetTitle && !isOfTool && (!isOfPrompt || title === item.name);
    const ownTitle = items.length > 1 ? withoutFileEnding(item.name) : title.trim() || item.name;
    const { verificationStatus: status } = item;
    return {
      ...kept,
      ...(filled?.shape?.cardWidth && draftCardSize(filled)),
      eyebrow: 'NODE FILE',
      title: (isKept && target.title) || ownTitle,
      description,
      badge: this.#deps.host.copy(status ? `artifact.badge.${status}` : 'asset.badge.savedLocal'),
      items: [item],
      contentKind: item.kind,
      agentRunId,
    };
  }
}

/** A file may become the content of a text card. A picture, film or sound was meant for the draft that the card was. */
function wouldReplaceText({ kind, data }: VevaviDocumentNode, item: ArtifactItem): boolean {
  const isWritten = kind === 'instruction' && !data.draft && !data.items?.length && Boolean(data.description?.trim());
  return isWritten && ['image', 'video', 'audio'].includes(item.kind);
}
