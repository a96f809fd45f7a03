import { setImmediate as turnForOthers } from 'node:timers/promises';
import { forEachAtOnce } from '../../../../platform/for-each-at-once.js';
import type { ArtifactItem, AssetRef } from '../../../../shared/contracts/assets.js';
import type { Point, Size } from '../../../../shared/contracts/foundation.js';
import { isRequestedKind } from '../../../../shared/contracts/requested-kinds.js';
import type {
  VevaviNode,
  VevaviNodeData,
  VevaviNodeDraft,
  VevaviNodeKind,
} from '../../../../shared/contracts/vevavi.js';
import type { PersistedWorkspaceCopyKey } from '../../../../shared/copy/persisted-workspace-copy.js';
import { maskPrefix } from '../../../../shared/vevavi/history-entries.js';
import type { NewCard } from '../../../../shared/vevavi/room-in-sight.js';
import { isMaskCard, maskNodeData } from '../../../../shared/vevavi/vevavi-node-geometry.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { NewVevaviNode, VevaviDocumentNode } from '../domain/vevavi-document.js';
import { isTextCard } from '../layout/canvas-in-sight.js';
import { assetArrangements } from '../layout/places-at-hand.js';
import { middleOf, movedAround, overlapOf } from '../layout/rectangles.js';
import { estimateVevaviNodeSize } from '../layout/vevavi-node-size.js';
import type { ImportedAsset, VevaviDocumentHost } from '../ports/vevavi-document-host.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type { VevaviFileJournal } from '../ports/vevavi-file-binding.js';
import { changedVevaviNodeUpserts } from './changed-vevavi-node-upserts.js';
import {
  draftNodeData,
  importedNodeData,
  materialNodeData,
  restoredVersionData,
  textFileContent,
} from './created-node-data.js';
import { draftAtScale } from './draft-at-scale.js';
import { groupByPlace } from './group-by-place.js';
import { growAroundNew } from './grow-around-new.js';
import { layOnTop } from './lay-on-top.js';
import { stepOfToolCard } from './listed-history.js';
import { nodesWithinVevavi } from './nodes-within-vevavi.js';
import { placeBesideMask, placeOfMask } from './place-with-mask.js';
import { shownEdgeChanges } from './shown-edge-changes.js';
import type { MutateVevavi } from './vevavi-mutation-coordinator.js';

export interface VevaviDraftInput extends Omit<VevaviNodeDraft, 'prompt'> {
  sessionOrVevaviId: string;
  sourceNodeIds?: readonly string[];
  position?: Point;
  isByUser?: boolean;
  initial?: { title?: string; prompt?: string };
}

export interface ImportedAssetsInput {
  sessionId: string;
  assets: readonly ImportedAsset[];
  sourceNodeIds?: readonly string[];
  position?: Point;
  /** Given when the user has painted it over the picture of its source. */
  isMask?: boolean;
  /** Given when the user has brought them into a message. */
  isForMessage?: boolean;
}

export interface VevaviNodeCreationServiceDependencies {
  documents: VevaviDocumentRepository;
  mutateVevavi: MutateVevavi;
  unitOfWork: UnitOfWork;
  createId: () => string;
  host: Pick<
    VevaviDocumentHost,
    | 'getVevaviId'
    | 'expandGroupNodeIds'
    | 'nextVevaviNodePosition'
    | 'nextVevaviNodePositions'
    | 'nextPlaceForTool'
    | 'vevaviPlacesAtHand'
    | 'nextVevaviPlacesTogether'
    | 'measuredVevaviNodeSizes'
    | 'copy'
    | 'addSystemEvent'
    | 'bindInstructionFile'
    | 'insertImportedNodes'
    | 'bindArtifactVersionFile'
    | 'bindMaterialFile'
    | 'withMediaSize'
    | 'listTogether'
    | 'recordImportedArtifact'
    | 'markVersionUsed'
    | 'manageLibraryImport'
    | 'ingestImportedAsset'
    | 'localAssetsCopiedNotice'
    | 'localFileDescription'
    | 'restoredVersionDescription'
  >;
}

export interface VevaviMaterial {
  nodeId: string;
  item: ArtifactItem;
  sourceNodeIds: readonly string[];
  position?: Point;
  /** What the user puts there comes in sight. */
  isByUser?: boolean;
}

interface VevaviCreation {
  vevaviId: string;
  reason: string;
  /** Called inside the transaction: what it records for the nodes is kept or undone together with them. */
  nodes: () => readonly NewVevaviNode[];
  /** Where the user has put them. */
  hand?: Point;
  /** Where the user has made a card. The frame of a group there grows around it if it has no room. */
  madeAt?: Point;
  /** What leads to a new node. */
  sourcesOf?: (nodeId: string) => readonly string[];
  /** Given when the nodes have files. */
  bindFiles?: (fileJournal: VevaviFileJournal) => void;
  /** Inserts nodes that have their files from the beginning, so that each row is written once. */
  insertWithFiles?: (nodes: readonly VevaviDocumentNode[], fileJournal: VevaviFileJournal) => void;
  isNeverRepeated?: boolean;
  undoneWith?: string;
}

/** Puts new cards on a canvas. */
export class VevaviNodeCreationService {
  readonly #deps: VevaviNodeCreationServiceDependencies;

  constructor(deps: VevaviNodeCreationServiceDependencies) {
    this.#deps = deps;
  }

  /** Adds a node; like the next two it answers the id of the new one. */
  addNode(node: { sessionOrVevaviId: string; kind: VevaviNodeKind; data: VevaviNodeData; position?: Point }): string {
    return this.addNodeWithSources({ ...node, sourceNodeIds: [] });
  }

  addDraft(input: VevaviDraftInput): string {
    const { sessionOrVevaviId, sourceNodeIds = [], position, isByUser, initial, ...intent } = input;
    const { documents, host } = this.#deps;
    const [source] = documents.findNodeRecords(host.getVevaviId(sessionOrVevaviId), sourceNodeIds.slice(0, 1));
    const data = draftNodeData({ ...draftAtScale(intent, source), ...initial });
    const place = { position, isByUser };
    return this.addNodeWithSources({ sessionOrVevaviId, kind: 'instruction', data, sourceNodeIds, ...place });
  }

  addNodeWithSources(input: {
    sessionOrVevaviId: string;
    kind: VevaviNodeKind;
    data: VevaviNodeData;
    sourceNodeIds: readonly string[];
    position?: Point;
    /** Such a card comes in sight, if need be on top of others. */
    isByUser?: boolean;
    /** Given when an agent has written it. */
    agentRunId?: string;
  }): string {
    const { kind, data, agentRunId } = input;
    const { createId, host } = this.#deps;
    const vevaviId = host.getVevaviId(input.sessionOrVevaviId);
    const id = createId();
    const sourceNodeIds = host.expandGroupNodeIds(vevaviId, input.sourceNodeIds);
    const { hasPrompt, ...size } = roomFor(kind, data, input.isByUser);
    // Beside its source it reads as made from that, and its prompt finds a place of its own.
    const card = { ...size, hasPrompt: hasPrompt && sourceNodeIds.length === 0 };
    const sources = this.#deps.documents.findNodeRecords(vevaviId, sourceNodeIds);
    const masks = sources.filter(isMaskCard);
    const besideIds = sourceNodeIds.filter((sourceId) => masks.every(({ id }) => id !== sourceId));
    const step = this.#stepOf(vevaviId, masks[0]);
    const masked = step ? sources.find(({ id: sourceId }) => sourceId === besideIds[0]) : undefined;
    const position = input.position ?? (masked && placeBesideMask(this.#deps, vevaviId, masked, masks[0]!));
    const put = position && card.isByUser ? this.#put(vevaviId, position, card, sourceNodeIds) : undefined;
    const [sourceId] = data.draft?.imageTransform || data.draft?.apiTool ? besideIds : [];
    const next = () =>
      sourceId === undefined
        ? host.nextVevaviNodePosition(vevaviId, besideIds, card)
        : host.nextPlaceForTool(vevaviId, sourceId, card);
    const place = put?.place ?? position ?? next();
    const bindFiles = (fileJournal: VevaviFileJournal) => {
      const content = textFileContent(data);
      host.bindInstructionFile({
        vevaviId,
        nodeId: id,
        content,
        ...(agentRunId && { agentRunId }),
        sourceNodeIds,
        fileJournal,
      });
    };
    this.#commitCreation({
      vevaviId,
      reason: host.copy('vevavi.reason.createNode', { kind: host.copy(kindName(kind, data)) }),
      nodes: () => [{ id, kind, ...place, data }],
      hand: put?.hand,
      madeAt: sourceNodeIds.length === 0 ? put?.hand : undefined,
      sourcesOf: () => sourceNodeIds,
      undoneWith: step ?? (data.draft?.imageTransform || data.draft?.apiTool ? stepOfToolCard(id) : undefined),
      // A draft gets its file once it has content.
      ...(kind === 'instruction' && data.draft === undefined && { bindFiles }),
    });
    return id;
  }

  /** A new card begins where the user points, however close that is to others. A line ends in the middle of the card. */
  #put(vevaviId: string, position: Point, card: Size, sourceNodeIds: readonly string[]): { place: Point; hand: Point } {
    if (sourceNodeIds.length === 0) return { place: position, hand: position };
    const cardThere = { ...card, ...position };
    const hand = middleOf(cardThere);
    const place = this.#deps.host.vevaviPlacesAtHand(vevaviId, [[cardThere]], { hand, sourceNodeIds })[0]!;
    const placed = { ...card, ...place };
    const isAtHand = overlapOf(placed, { ...hand, width: 1, height: 1 }) > 0;
    return { place, hand: isAtHand ? hand : middleOf(placed) };
  }

  /** The id of the first new node. */
  addImportedAssets(input: ImportedAssetsInput): string | undefined {
    return this.addImportedAssetsWithResult(input).nodeIds[0];
  }

  addImportedAssetsWithResult({
    sessionId,
    assets: givenAssets,
    sourceNodeIds: givenSourceNodeIds = [],
    position,
    isMask,
    isForMessage,
  }: ImportedAssetsInput): { nodeIds: string[] } {
    if (givenAssets.length === 0) return { nodeIds: [] };
    const { createId, host } = this.#deps;
    const assets = givenAssets.map(host.withMediaSize);
    const vevaviId = host.getVevaviId(sessionId);
    const sourceNodeIds = host.expandGroupNodeIds(vevaviId, givenSourceNodeIds);
    const masks = isMask ? assets.map(maskNodeData) : [];
    const arrangements = assetArrangements(assets, position);
    const places = isMask
      ? masks.map((mask) => placeOfMask(this.#deps, vevaviId, sourceNodeIds[0]!, mask))
      : position
        ? host.vevaviPlacesAtHand(vevaviId, arrangements, { hand: position })
        : host.nextVevaviPlacesTogether(vevaviId, arrangements, sourceNodeIds, isForMessage);
    const dataOf = importedNodeData(host);
    const items = new Map<string, ArtifactItem>();
    const ids = assets.map(createId);
    const creation: VevaviCreation = {
      vevaviId,
      reason: host.copy('vevavi.reason.importLocalAsset', { count: assets.length }),
      nodes: () =>
        assets.map((asset, index) => {
          const nodeId = ids[index]!;
          const item = host.recordImportedArtifact({ sessionId, nodeId, asset, sourceNodeIds });
          if (item.assetRef) host.markVersionUsed(sessionId, item.assetRef.versionId);
          items.set(nodeId, item);
          return {
            id: nodeId,
            kind: 'source',
            ...places[index]!,
            data: { ...dataOf(asset.name, item), ...masks[index] },
          };
        }),
      hand: position,
      // What is made with a mask is connected to the picture itself. A second line would only go round it.
      sourcesOf: () => (isMask ? [] : sourceNodeIds),
      insertWithFiles: (nodes, fileJournal) => {
        const cards = nodes.map((node) => ({ node, item: items.get(node.id)! }));
        host.insertImportedNodes({ sessionId, cards, sourceNodeIds, fileJournal });
      },
      isNeverRepeated: true,
      ...(isMask && { undoneWith: stepOfMask(ids[0]!) }),
    };
    const nodeIds = host.listTogether(() => this.#commitCreation(creation));
    host.addSystemEvent(sessionId, host.localAssetsCopiedNotice(assets.length));
    return { nodeIds };
  }

  /** Adds the assets for later use on any canvas. */
  async addImportedAssetsToLibrary(sessionId: string, assets: readonly ImportedAsset[]): Promise<AssetRef[]> {
    const { host, unitOfWork } = this.#deps;
    // Every file is copied before the first is listed.
    const managed: ImportedAsset[] = [];
    const copy = async ([index, asset]: [number, ImportedAsset]) => {
      managed[index] = host.withMediaSize(await host.manageLibraryImport(asset));
    };
    // Each waits for the disk, so several take hardly longer than one.
    await forEachAtOnce([...assets.entries()], copy, copiesAtOnce);
    const listed: AssetRef[] = [];
    while (listed.length < managed.length) {
      const next = managed.slice(listed.length, listed.length + listedAtOnce);
      listed.push(
        ...unitOfWork.run(() =>
          host.listTogether(() => next.map((asset) => host.ingestImportedAsset(sessionId, asset))),
        ),
      );
      await turnForOthers();
    }
    return listed;
  }

  /** A card of its own for an older version. */
  restoreArtifactVersion(sessionId: string, item: ArtifactItem, version: number): string {
    const { createId, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionId);
    const nodeId = createId();
    const data = restoredVersionData(item, version, host);
    const card = { ...estimateVevaviNodeSize({ kind: 'artifact', data }), isByUser: true };
    const position = host.nextVevaviNodePosition(vevaviId, [], card);
    this.#commitCreation({
      vevaviId,
      reason: host.copy('vevavi.reason.restoreArtifact', { version }),
      nodes: () => [{ id: nodeId, kind: 'artifact', ...position, data }],
      bindFiles: (fileJournal) => host.bindArtifactVersionFile({ sessionId, nodeId, item, version, fileJournal }),
    });
    return nodeId;
  }

  /**
   * Cards for versions of the library, in one change. Without a position one stands beside the cards that it was made
   * from, and several stand in rows.
   */
  addMaterials(sessionId: string, materials: readonly VevaviMaterial[]): void {
    const { host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionId);
    const places = this.#placesOf(vevaviId, materials);
    const [{ position, isByUser }] = materials as [VevaviMaterial];
    const byNode = new Map(materials.map((material) => [material.nodeId, material]));
    this.#commitCreation({
      vevaviId,
      reason: host.copy('vevavi.reason.projectAsset', { count: materials.length }),
      nodes: () =>
        materials.map(({ nodeId: id, item }, index) => {
          return { id, kind: 'artifact', ...places[index]!, data: materialNodeData(item, host) };
        }),
      hand: isByUser ? position : undefined,
      sourcesOf: (nodeId) => byNode.get(nodeId)!.sourceNodeIds,
      bindFiles: (fileJournal) => {
        for (const { nodeId, item, sourceNodeIds } of materials) {
          host.bindMaterialFile({ sessionId, nodeId, item, sourceNodeIds, fileJournal });
        }
      },
    });
  }

  #placesOf(vevaviId: string, materials: readonly VevaviMaterial[]): Point[] {
    const { host } = this.#deps;
    const sizes = materials.map(({ item }) =>
      estimateVevaviNodeSize({ kind: 'artifact', data: materialNodeData(item, host) }),
    );
    const placed = materials.flatMap(({ position }, index) => (position ? { ...position, ...sizes[index]! } : []));
    const { position: hand } = materials[0]!;
    if (hand && placed.length === materials.length) {
      return host.vevaviPlacesAtHand(vevaviId, [movedAround(hand, placed)], { hand });
    }
    if (materials[0]!.isByUser) {
      const arrangements = assetArrangements(materials.map(({ item }) => item));
      return host.nextVevaviPlacesTogether(vevaviId, arrangements, materials[0]!.sourceNodeIds);
    }
    if (materials.length > 1) return host.nextVevaviNodePositions(vevaviId, sizes);
    return [host.nextVevaviNodePosition(vevaviId, materials[0]!.sourceNodeIds, sizes[0])];
  }

  /** The first card that is made with a mask comes and goes with it. */
  #stepOf(vevaviId: string, mask?: VevaviNode): string | undefined {
    const isNew = mask && this.#deps.documents.listDocumentEdges(vevaviId).every(({ source }) => source !== mask.id);
    return isNew ? stepOfMask(mask.id) : undefined;
  }

  /** Answers the ids in the order of the nodes. */
  #commitCreation({
    vevaviId,
    reason,
    nodes,
    hand,
    madeAt,
    sourcesOf = () => [],
    bindFiles,
    insertWithFiles,
    isNeverRepeated,
    undoneWith,
  }: VevaviCreation): string[] {
    const { documents, mutateVevavi, createId } = this.#deps;
    const { plan } = mutateVevavi({
      vevaviId,
      plan: (document, { nodes: active }) => document.createNodes(nodesWithinVevavi(nodes(), active)),
      reason,
      isNeverRepeated,
      undoneWith,
      write: (plan, { before, fileJournal }) => {
        const edges = documents.listDocumentEdges(vevaviId);
        insertWithFiles?.(plan.nodes, fileJournal);
        for (const { id, kind, x, y, data } of plan.nodes) {
          if (!insertWithFiles) documents.insertNode({ id, vevaviId, kind, x, y, data });
          for (const source of sourcesOf(id)) {
            documents.insertEdgeIfMissing({ id: createId(), vevaviId, source, target: id });
          }
        }
        // The pieces of a picture belong together, and to no group: few have room for all of them.
        const cards = plan.nodes.filter(({ data }) => data.draft?.imageTransform?.mode !== 'split');
        const regrouped = groupByPlace(this.#deps, vevaviId, { nodes: before.nodes, cards, hand });
        const grown = madeAt ? growAroundNew(this.#deps, vevaviId, { nodeId: plan.nodes[0]!.id, hand: madeAt }) : [];
        bindFiles?.(fileJournal);
        const nodeIds = plan.nodes.map(idOf);
        const raised = layOnTop(documents, vevaviId, { nodeIds });
        return [
          ...changedVevaviNodeUpserts(documents, vevaviId, [...nodeIds, ...regrouped, ...grown, ...raised]),
          ...shownEdgeChanges(
            { nodes: before.nodes, edges },
            { nodes: [...before.nodes, ...plan.nodes], edges: documents.listDocumentEdges(vevaviId) },
          ),
        ];
      },
    });
    return plan.nodes.map(idOf);
  }
}

const idOf = ({ id }: VevaviDocumentNode) => id;

const stepOfMask = (nodeId: string) => `${maskPrefix}${nodeId}`;

const copiesAtOnce = 4;

/** Each such group is one write to the disk, and short enough that nobody notices it. */
const listedAtOnce = 50;

/** What a new card takes. A note becomes wider when somebody writes in it. The prompt of a draft opens for its user alone. */
function roomFor(kind: VevaviNodeKind, data: VevaviNodeData, isByUser?: boolean): NewCard {
  const size = { ...estimateVevaviNodeSize({ kind, data }), isByUser, isText: isTextCard({ kind, data }) };
  const { draft } = data;
  if (!draft || draft.imageTransform || draft.apiTool) return size;
  if (draft.requestedKind !== 'text') return { ...size, hasPrompt: isByUser };
  return { ...size, width: estimateVevaviNodeSize({ kind, data: { title: '' } }).width, leastWidth: size.width };
}

/** What the user calls a new card: by what it holds or is to become. */
function kindName(kind: VevaviNodeKind, { draft, contentKind }: VevaviNodeData): PersistedWorkspaceCopyKey {
  const content = draft ? draft.requestedKind : (contentKind ?? (kind === 'instruction' ? 'text' : undefined));
  if (isRequestedKind(content)) return `vevavi.kind.${content}`;
  if (draft) return 'vevavi.kind.blank';
  return kind === 'group' ? 'vevavi.kind.group' : 'vevavi.kind.file';
}
