import { statSync } from 'node:fs';
import type { RequestedKind, Size } from '../../../../shared/contracts/foundation.js';
import type { VevaviNodeData, VevaviNodeGenerationSpec, VevaviNodeMove } from '../../../../shared/contracts/vevavi.js';
import type { VevaviChange } from '../../../../shared/contracts/vevavi-document.js';
import { isNodeText, isTextFileName } from '../../../../shared/files/node-text-files.js';
import { resolveVevaviPath } from '../../../project-folder/project-paths.js';
import type { VevaviWorkspace } from '../../workspace/project-workspace.js';
import type { VevaviDocumentNode, VevaviNodeDataChange, VevaviNodeUpdate } from '../domain/vevavi-document.js';
import { type Clearance, clearances, heightAbove, newlyCovered, widthBeside } from '../layout/newly-covered.js';
import { groupBounds, openGroups } from '../layout/vevavi-group-frames.js';
import {
  estimateVevaviNodeSize,
  heightForNewText,
  leastHeight,
  resolveVevaviNodeSize,
  shortTextSize,
  unseenText,
  type VevaviNodeContent,
  withoutGrownSize,
} from '../layout/vevavi-node-size.js';
import type { VevaviDocumentHost } from '../ports/vevavi-document-host.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type { VevaviFileBindingInput, VevaviFileJournal } from '../ports/vevavi-file-binding.js';
import { changedVevaviNodeUpserts } from './changed-vevavi-node-upserts.js';
import { textFileContent } from './created-node-data.js';
import { type GroupRefit, refitVevaviGroups } from './refit-vevavi-groups.js';
import type { MutateVevavi } from './vevavi-mutation-coordinator.js';
import { type PlacedElsewhere, placedElsewhereOf } from './vevavi-node-geometry-mutation-service.js';

/** Who writes, and from what: kept with the revision of the text. */
export interface VevaviContentRevisionContext {
  origin?: 'user' | 'agent';
  sourceNodeIds?: readonly string[];
  agentRunId?: string;
}

interface OrderedAtCard {
  /** The card at which the user has ordered the work: it changes alone, as if they had written the words by hand. */
  orderedAtNodeId?: string;
}

export interface VevaviContentUpdate extends OrderedAtCard {
  sessionOrVevaviId: string;
  updates: readonly VevaviNodeUpdate[];
  revision?: VevaviContentRevisionContext;
  /** The page has steps of its own for what it leads a draft to. All that was undone can still be redone. */
  isSteppedTo?: boolean;
}

export interface VevaviDraftIntent {
  nodeId: string;
  prompt: string;
  requestedKind?: RequestedKind;
  generation?: VevaviNodeGenerationSpec;
}

export interface VevaviNodeTextFill extends OrderedAtCard {
  nodeId: string;
  text: string;
  title?: string;
  prompt?: string;
  generation?: VevaviNodeGenerationSpec;
  sourceNodeIds?: readonly string[];
  /** Absent when the user has written it. */
  agentRunId?: string;
}

export interface VevaviNodeContentMutationServiceDependencies {
  documents: VevaviDocumentRepository;
  mutateVevavi: MutateVevavi;
  host: Pick<
    VevaviDocumentHost,
    'getVevaviId' | 'vevaviWorkspace' | 'measuredVevaviNodeSizes' | 'bindTextNodeFile' | 'copy'
  >;
}

/** Changes what cards say. The text of a card also stands in a file, where the project has a folder. */
export class VevaviNodeContentMutationService {
  readonly #deps: VevaviNodeContentMutationServiceDependencies;

  constructor(deps: VevaviNodeContentMutationServiceDependencies) {
    this.#deps = deps;
  }

  /** Titles, descriptions and badges, and what drafts are to become. The last update given for a node counts. */
  update({
    sessionOrVevaviId,
    updates,
    revision,
    orderedAtNodeId,
    isSteppedTo,
  }: VevaviContentUpdate): { updatedNodeIds: string[] } & PlacedElsewhere {
    const { documents, mutateVevavi, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    const nodeIds = updates.map(({ nodeId }) => nodeId);
    let texts: readonly WrittenText[] = [];
    let pushedAway: VevaviNodeMove[] = [];
    const present = documents.findDocumentNodes(vevaviId, nodeIds);
    const { plan } = mutateVevavi({
      vevaviId,
      isFirstEntry:
        revision?.origin !== 'agent' && present.every((node) => updates.every((update) => isFirstEntry(node, update))),
      read: () => ({ nodes: present }),
      plan(document, { nodes }) {
        refuseTextsOfTrash(nodes, updates);
        return document.updateNodeMetadata(updates, revision?.origin);
      },
      prepare: ({ changes }, { fileJournal }) => {
        texts = this.#textsToWrite(vevaviId, changes, updates);
        // Undo can only lead back to a text that is in a file.
        for (const { node } of texts) this.#keepText(vevaviId, node, fileJournal);
      },
      reason: ({ changes }) =>
        isSteppedTo ? undefined : host.copy('vevavi.reason.batchUpdateNodes', { count: changes.length }),
      write: ({ changes }, { fileJournal }) => {
        const written = this.#writeUpdates(vevaviId, changes, texts, { ...revision, orderedAtNodeId, fileJournal });
        if (revision?.origin !== 'agent') return written;
        const room = this.#makeRoom(
          vevaviId,
          texts.map(({ node }) => node).filter(({ id }) => id !== orderedAtNodeId),
        );
        pushedAway = room.pushedAway;
        return [...written, ...changedVevaviNodeUpserts(documents, vevaviId, room.changedNodeIds)];
      },
    });
    return { updatedNodeIds: plan.changes.map(({ nodeId }) => nodeId), ...placedElsewhereOf(pushedAway) };
  }

  /** What a draft is to become. */
  updateDraftIntent(sessionOrVevaviId: string, { nodeId, ...intent }: VevaviDraftIntent): { changed: boolean } {
    const { documents, mutateVevavi, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    const { plan } = mutateVevavi({
      vevaviId,
      read: () => ({ nodes: documents.findDocumentNodes(vevaviId, [nodeId]) }),
      plan: (document) => document.updateDraftIntent(nodeId, intent),
      reason: host.copy('vevavi.reason.updateDraftIntent'),
      write: ({ change }) => {
        documents.updateNodeData(vevaviId, nodeId, change!.data);
        return changedVevaviNodeUpserts(documents, vevaviId, [nodeId]);
      },
    });
    return { changed: plan.change !== undefined };
  }

  /** Makes the node a text card. */
  fillText(
    sessionOrVevaviId: string,
    fill: VevaviNodeTextFill,
  ): { nodeId: string; status: 'filled' } & PlacedElsewhere {
    const { nodeId, text, title, prompt, generation, sourceNodeIds, agentRunId, orderedAtNodeId } = fill;
    const { documents, mutateVevavi, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    const node = documents.findDocumentNode(vevaviId, nodeId);
    const isDraft = node?.data.draft !== undefined;
    // An agent's first text goes with its card. What it had noted on a draft is kept as a revision, where there is a folder.
    const stays = (draft: VevaviDocumentNode) =>
      hasText(draft) ? host.vevaviWorkspace(vevaviId) !== undefined : agentRunId !== undefined;
    const canUndo = node !== undefined && !(isDraft && stays(node));
    let pushedAway: VevaviNodeMove[] = [];
    mutateVevavi({
      vevaviId,
      read: () => ({ nodes: node ? [node] : [] }),
      plan: (document) =>
        document.materializeText(nodeId, { text, title, prompt, fitsWords: isDraft && agentRunId === undefined }),
      isFirstEntry: isDraft,
      reason: canUndo ? host.copy(isDraft ? 'vevavi.reason.fillDraft' : 'vevavi.reason.reviseText') : undefined,
      ...(!canUndo && { comesByItself: true }),
      // Undo can only lead back to a text that is in a file.
      prepare: (_plan, { fileJournal }) => this.#keepText(vevaviId, node!, fileJournal),
      write: ({ change }, { fileJournal }) => {
        documents.updateNodeDocument(vevaviId, nodeId, change);
        const isByHand = agentRunId === undefined || nodeId === orderedAtNodeId;
        this.#growWithText(vevaviId, node!, { id: nodeId, ...change }, isByHand);
        host.bindTextNodeFile({
          vevaviId,
          nodeId,
          content: `${text.trim()}\n`,
          origin: agentRunId ? 'agent' : 'user',
          recipe: { prompt: prompt ?? '', output: 'text', ...(generation && { generation }) },
          sourceNodeIds,
          agentRunId,
          fileJournal,
        });
        const room = isByHand ? undefined : this.#makeRoom(vevaviId, [node!]);
        pushedAway = room?.pushedAway ?? [];
        const changedIds = [nodeId, ...(room?.changedNodeIds ?? [])];
        return changedVevaviNodeUpserts(documents, vevaviId, changedIds);
      },
    });
    return { nodeId, status: 'filled', ...placedElsewhereOf(pushedAway) };
  }

  /** The texts that go into files: only a new description changes those. */
  #textsToWrite(
    vevaviId: string,
    changes: readonly VevaviNodeDataChange[],
    updates: readonly VevaviNodeUpdate[],
  ): WrittenText[] {
    const { documents, host } = this.#deps;
    const workspace = host.vevaviWorkspace(vevaviId);
    if (!workspace) return [];
    const isDescribed = new Map(updates.map(({ nodeId, description }) => [nodeId, description !== undefined]));
    const nodeIds = changes.map(({ nodeId }) => nodeId).filter((nodeId) => isDescribed.get(nodeId));
    const nodes = new Map(documents.findDocumentNodes(vevaviId, nodeIds).map((node) => [node.id, node]));
    return changes.flatMap(({ nodeId, data }) => {
      const node = nodes.get(nodeId);
      if (node?.kind !== 'instruction' || data.draft !== undefined) return [];
      if (!data.items?.length) return [{ node, data }];
      // Found in the folder, and listed as an item. From now on it is a text of ours.
      const { items, ...written } = data;
      return showsItsFile(node, workspace) ? [{ node, data: { ...written, contentKind: 'text' } }] : [];
    });
  }

  #writeUpdates(
    vevaviId: string,
    changes: readonly VevaviNodeDataChange[],
    texts: readonly WrittenText[],
    {
      orderedAtNodeId,
      ...binding
    }: VevaviContentRevisionContext & OrderedAtCard & Pick<VevaviFileBindingInput, 'fileJournal'>,
  ): VevaviChange[] {
    const { documents, host } = this.#deps;
    const nodeIds = changes.map(({ nodeId }) => nodeId);
    const nodes = new Map(documents.findDocumentNodes(vevaviId, nodeIds).map((node) => [node.id, node]));
    documents.updateNodeDataBatch(vevaviId, [
      ...changes,
      ...texts.map(({ node, data }) => ({ nodeId: node.id, data })),
    ]);
    for (const { node, data } of texts) {
      const isByHand = binding.origin !== 'agent' || node.id === orderedAtNodeId;
      this.#growWithText(vevaviId, node, { id: node.id, kind: node.kind, data }, isByHand);
      host.bindTextNodeFile({
        vevaviId,
        nodeId: node.id,
        origin: 'user',
        ...binding,
        content: textFileContent(data),
      });
    }
    const rewrittenIds = texts.map(({ node }) => node.id);
    return [
      ...changes.map((change) => dataPatchChange(nodes.get(change.nodeId)!, change)),
      // The files of these cards have got new revisions.
      ...changedVevaviNodeUpserts(documents, vevaviId, rewrittenIds),
    ];
  }

  /**
   * Who corrects a word must not lose the last lines from sight. Until somebody has resized the card, it gets wider for them, as
   * far as it has room beside it, and then higher. But it comes upon no other card or group for that, also with its first text.
   * Nor does it leave the frame of its group, unless an agent has written: then the frame grows. It comes close to others only
   * where all of it is to be read for that, or more than one line.
   */
  #growWithText(vevaviId: string, before: VevaviDocumentNode, written: VevaviNodeContent, isByHand: boolean): void {
    const { documents, host } = this.#deps;
    const { x, y } = before;
    const nodes = documents.listActiveDocumentNodes(vevaviId);
    const measuredSizes = host.measuredVevaviNodeSizes(vevaviId, nodes);
    const isDraft = before.data.draft !== undefined;
    // What was measured counts for the text that stood there then. A draft is larger than most texts, and may reach over others.
    const size = isDraft
      ? shortTextSize
      : resolveVevaviNodeSize(before, host.measuredVevaviNodeSizes(vevaviId, [before]));
    const from = { x, y, ...size };
    const group = isByHand ? openGroups(nodes).find(({ id }) => id === before.groupId) : undefined;
    const frame = group && groupBounds(group);
    const text = withoutGrownSize(written);
    const own = estimateVevaviNodeSize(text);
    const inWidth = (width: number, shown: VevaviNodeContent, clearance: Clearance, mostBeside = Infinity): Size => {
      const after = width === own.width ? text : { ...text, data: { ...text.data, width } };
      const height = heightForNewText(shown, after) ?? estimateVevaviNodeSize(after).height;
      const card = { node: before, from, to: { x, y, width, height } };
      const lowest = { ...card, to: { ...card.to, height: Math.min(mostBeside, leastHeight(height)) } };
      const free = widthBeside(lowest, nodes, measuredSizes, clearance, frame);
      // A first text shows as much there as it would in its own width.
      if (free < width) return inWidth(free, isDraft ? text : before, clearance, mostBeside);
      const covered = newlyCovered(card, nodes, measuredSizes, clearance.below);
      return { width, height: heightAbove(covered, card, clearance, frame) };
    };
    const keepsWidth = text.data.fitsWords && !isDraft;
    const widest = keepsWidth ? Math.max(from.width, own.width) : own.width;
    const grown = calmestSize(text, (clearance) => {
      const whole = inWidth(widest, before, clearance);
      // What cannot be seen whole may as well end above what lies below its free end.
      return [whole, inWidth(widest, before, clearance, shortTextSize.height)];
    });
    const isOwn = grown.width === own.width && grown.height === own.height;
    const data = isOwn ? text.data : { ...text.data, ...grown };
    if (data !== written.data) documents.updateNodeSize({ vevaviId, nodeId: written.id, ...grown, data });
  }

  /** Makes room in groups for what an agent has written. Who writes by hand changes no frame. */
  #makeRoom(vevaviId: string, nodes: readonly VevaviDocumentNode[]): GroupRefit {
    const groupIds = new Set(nodes.flatMap(({ groupId }) => groupId ?? []));
    const nodeIds = nodes.map(({ id }) => id);
    return refitVevaviGroups(this.#deps, vevaviId, [...groupIds], { nodeIds, isByAgent: true });
  }

  /** A text from before the project had a folder is in no file yet, and only there will it have a history. */
  #keepText(vevaviId: string, node: VevaviDocumentNode, fileJournal: VevaviFileJournal): void {
    if (node.filePath || !hasText(node)) return;
    const content = textFileContent(node.data);
    this.#deps.host.bindTextNodeFile({
      vevaviId,
      nodeId: node.id,
      content,
      origin: 'user',
      fileJournal,
    });
  }
}

interface WrittenText {
  /** The node as it was before the change. */
  node: VevaviDocumentNode;
  data: VevaviNodeData;
}

/**
 * Refuses texts for cards in the trash. A card keeps its file there as it is, since a new one in the canvas folder
 * would stand in the way of its return. So the text would be lost.
 */
function refuseTextsOfTrash(nodes: readonly VevaviDocumentNode[], updates: readonly VevaviNodeUpdate[]): void {
  const trashed = new Set(nodes.filter(({ trashedAt }) => trashedAt).map(({ id }) => id));
  const refused = updates.find(({ nodeId, description }) => description !== undefined && trashed.has(nodeId));
  if (refused) throw new Error(`This card is in the trash, restore it before you write on it: ${refused.nodeId}`);
}

/**
 * Whether the description is the text of the file. For a large one, and one that is no text, it says something else.
 */
function showsItsFile({ filePath }: VevaviDocumentNode, { vevaviRoot }: VevaviWorkspace): boolean {
  if (!filePath || !isTextFileName(filePath)) return false;
  const file = statSync(resolveVevaviPath(vevaviRoot, filePath), { throwIfNoEntry: false });
  return file === undefined || isNodeText(filePath, file.size);
}

/** Whether it says no more than what a new draft is to become, or how a new group is called. */
function isFirstEntry(
  { data }: VevaviDocumentNode,
  { title, description, badge, prompt, generation }: VevaviNodeUpdate,
): boolean {
  if (data.isUnnamed) return (description ?? badge ?? prompt ?? generation) === undefined;
  return data.draft !== undefined && !data.draft.prompt && (title ?? description ?? badge) === undefined;
}

/** Whether the description is a text of the card. With assets, it only says where they are from. */
function hasText({ data }: VevaviDocumentNode): boolean {
  return Boolean(data.description) && !data.items?.length;
}

function dataPatchChange(
  { id, x, y, width, height }: VevaviDocumentNode,
  { patch }: VevaviNodeDataChange,
): VevaviChange {
  const size = width !== undefined && height !== undefined && { width, height };
  return { nodeId: id, x, y, ...size, dataPatch: { set: patch } };
}

/** The calmest size in which all of the text is seen, or else more than a line of it. */
function calmestSize(text: VevaviNodeContent, sizesWith: (clearance: Clearance) => [Size, Size]): Size {
  const cut: Size[] = [];
  for (const clearance of clearances) {
    const [size, wider] = sizesWith(clearance);
    const { heightForWholeText, textIsCut } = unseenText({ ...text, data: { ...text.data, ...size } });
    if (!heightForWholeText && !textIsCut) return size;
    cut.push(wider.width * wider.height > size.width * size.height ? wider : size);
  }
  return cut.find(({ height }) => height > shortTextSize.height) ?? cut[0]!;
}
