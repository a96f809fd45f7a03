import { randomUUID } from 'node:crypto';
import type { RequestedKind } from '../../../../shared/contracts/foundation.js';
import type { DraftGeneration, VevaviNodeData } from '../../../../shared/contracts/vevavi.js';
import type { VevaviChange } from '../../../../shared/contracts/vevavi-document.js';
import type { FilesystemCheckpoint } from '../../../kernel/filesystem-checkpoint.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import {
  VevaviDocument,
  type VevaviDocumentNode,
  type VevaviNodeDataChange,
  type VevaviNodeUpdate,
} from '../domain/vevavi-document.js';
import type { VevaviDocumentHost, VevaviMutationHost } from '../ports/vevavi-document-host.js';
import type { VevaviFileBindingInput, VevaviFileJournalEntry } from '../ports/vevavi-file-binding.js';
import { changeVevavi } from './change-vevavi.js';
import { textFileContent } from './created-node-data.js';
import { applyVevaviPlan } from './run-vevavi-change.js';
import { runVevaviFileWrites } from './run-vevavi-file-writes.js';
import type { VevaviCommitDeps } from './vevavi-document-delta-commit.js';
import { vevaviNodeUpserts } from './vevavi-node-upserts.js';

/** Who writes, and from what: kept with the revision of the text. */
export interface VevaviContentRevisionContext {
  origin?: 'user' | 'agent';
  sourceNodeIds?: readonly string[];
  agentRunId?: string;
}

export interface VevaviContentUpdate {
  sessionOrVevaviId: string;
  updates: readonly VevaviNodeUpdate[];
  revision?: VevaviContentRevisionContext;
  beforeCommit?: (result: { updatedNodeIds: string[] }) => void;
}

export interface VevaviDraftIntent {
  nodeId: string;
  prompt: string;
  requestedKind?: RequestedKind;
  generation?: DraftGeneration;
}

export interface VevaviNodeTextFill {
  nodeId: string;
  text: string;
  title?: string;
  prompt?: string;
  generation?: DraftGeneration;
  sourceNodeIds?: readonly string[];
  agentRunId?: string;
}

export interface VevaviNodeContentMutationServiceDependencies extends VevaviCommitDeps {
  unitOfWork: UnitOfWork;
  filesystemCheckpoint: FilesystemCheckpoint;
  host: VevaviMutationHost &
    Pick<
      VevaviDocumentHost,
      'getVevaviId' | 'vevaviWorkspace' | 'commitVevaviFileJournal' | 'rollbackVevaviFileJournal' | 'bindTextNodeFile'
    >;
}

/** Changes what cards say. The text of a card also stands in a file, where the project has a folder. */
export class VevaviNodeContentMutationService {
  readonly #deps: VevaviNodeContentMutationServiceDependencies;

  constructor(deps: VevaviNodeContentMutationServiceDependencies) {
    this.#deps = deps;
  }

  /** Titles, descriptions and badges. The last update given for a node counts. */
  update(input: VevaviContentUpdate): { updatedNodeIds: string[] } {
    const { updates, revision, beforeCommit } = input;
    const { host } = this.#deps;
    const vevaviId = host.getVevaviId(input.sessionOrVevaviId);
    const nodeIds = updates.map(({ nodeId }) => nodeId);
    const planUpdates = (expectedRevision?: number) =>
      this.#document(vevaviId, nodeIds).updateNodeMetadata(updates, revision?.origin, expectedRevision);

    // Most often a text field loses the focus with nothing changed. That must not cost a transaction.
    const { fromRevision, changes } = planUpdates();
    if (changes.length === 0) {
      const result = { updatedNodeIds: [] };
      beforeCommit?.(result);
      return result;
    }
    return runVevaviFileWrites(this.#deps, (events, fileJournal) => {
      const plan = planUpdates(fromRevision);
      if (plan.changes.length === 0) {
        throw new Error('Vevavi Node updates changed concurrently before the transaction began');
      }
      const texts = this.#textsToWrite(vevaviId, plan.changes, updates);
      // Before the undo entry is made, which can only lead back to a text that is in a file.
      for (const { node } of texts) this.#keepText(vevaviId, node, fileJournal);
      const delta = applyVevaviPlan(this.#deps, events, {
        plan,
        reason: host.copy('vevavi.reason.batchUpdateNodes'),
        rewrittenTexts: Object.fromEntries(texts.map(({ node, revisionId }) => [node.id, revisionId])),
        write: () => this.#writeUpdates(vevaviId, plan.changes, texts, { ...revision, fileJournal }),
      });
      const result = { updatedNodeIds: plan.changes.map(({ nodeId }) => nodeId) };
      beforeCommit?.(result);
      return { result, delta };
    });
  }

  /** What a draft is to become. */
  updateDraftIntent(sessionOrVevaviId: string, { nodeId, ...intent }: VevaviDraftIntent): { changed: boolean } {
    const { documents, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    const { plan } = changeVevavi(this.#deps, {
      vevaviId,
      read: () => ({ nodes: documents.findDocumentNodes(vevaviId, [nodeId]) }),
      plan: (document) => document.updateDraftIntent(nodeId, intent),
      reason: host.copy('vevavi.reason.updateDraftIntent'),
      write: ({ change }) => {
        documents.updateNodeData(vevaviId, nodeId, change!.data);
        return vevaviNodeUpserts(documents, vevaviId, [nodeId]);
      },
    });
    return { changed: plan.change !== undefined };
  }

  /** Makes the node a text card. */
  fillText(
    sessionOrVevaviId: string,
    fill: VevaviNodeTextFill,
    beforeCommit?: (result: { nodeId: string; status: 'filled' }) => void,
  ): { nodeId: string; status: 'filled' } {
    const { nodeId, text, title, prompt, generation, sourceNodeIds, agentRunId } = fill;
    const { documents, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    return runVevaviFileWrites(this.#deps, (events, fileJournal) => {
      const badge = host.copy('vevavi.textBadge');
      const plan = this.#document(vevaviId, [nodeId]).materializeText(nodeId, { text, title, badge, prompt });
      const node = documents.findDocumentNode(vevaviId, nodeId)!;
      const isDraft = node.data.draft !== undefined;
      const write = () => {
        documents.updateNodeDocument(vevaviId, nodeId, plan.change);
        this.#keepText(vevaviId, node, fileJournal);
        host.bindTextNodeFile({
          vevaviId,
          nodeId,
          content: `${text.trim()}\n`,
          persist: false,
          origin: 'agent',
          recipe: { prompt: prompt ?? '', output: 'text', ...(generation && { generation }) },
          sourceNodeIds,
          agentRunId,
          fileJournal,
        });
        return vevaviNodeUpserts(documents, vevaviId, [nodeId]);
      };
      const delta = applyVevaviPlan(this.#deps, events, {
        plan,
        reason: host.copy(isDraft ? 'vevavi.reason.fillDraft' : 'vevavi.reason.reviseText'),
        // The file keeps earlier texts as revisions. Without a folder there is none, and only undo can bring them back.
        recordHistory: (!isDraft || hasText(node)) && !host.vevaviWorkspace(vevaviId),
        write,
      });
      const result = { nodeId, status: 'filled' as const };
      beforeCommit?.(result);
      return { result, delta };
    });
  }

  #document(vevaviId: string, nodeIds: readonly string[]): VevaviDocument {
    const { documents } = this.#deps;
    return VevaviDocument.rehydrate({
      id: vevaviId,
      revision: documents.getDocumentRevision(vevaviId),
      nodes: documents.findDocumentNodes(vevaviId, nodeIds),
    });
  }

  /** The texts that go into files: only a new description changes those. */
  #textsToWrite(
    vevaviId: string,
    changes: readonly VevaviNodeDataChange[],
    updates: readonly VevaviNodeUpdate[],
  ): WrittenText[] {
    const { documents, host } = this.#deps;
    if (!host.vevaviWorkspace(vevaviId)) return [];
    const isDescribed = new Map(updates.map(({ nodeId, description }) => [nodeId, description !== undefined]));
    const nodeIds = changes.map(({ nodeId }) => nodeId).filter((nodeId) => isDescribed.get(nodeId));
    const nodes = new Map(documents.findDocumentNodes(vevaviId, nodeIds).map((node) => [node.id, node]));
    return changes.flatMap(({ nodeId, data }) => {
      const node = nodes.get(nodeId);
      return node && hasTextFile({ ...node, data }) ? [{ node, data, revisionId: randomUUID() }] : [];
    });
  }

  #writeUpdates(
    vevaviId: string,
    changes: readonly VevaviNodeDataChange[],
    texts: readonly WrittenText[],
    binding: VevaviContentRevisionContext & Pick<VevaviFileBindingInput, 'fileJournal'>,
  ): VevaviChange[] {
    const { documents, host } = this.#deps;
    const nodeIds = changes.map(({ nodeId }) => nodeId);
    const nodes = new Map(documents.findDocumentNodes(vevaviId, nodeIds).map((node) => [node.id, node]));
    documents.updateNodeDataBatch(vevaviId, changes);
    for (const { node, data, revisionId } of texts) {
      host.bindTextNodeFile({
        vevaviId,
        nodeId: node.id,
        revisionId,
        persist: false,
        origin: 'user',
        ...binding,
        content: textFileContent(data),
        recipe: data.description ? { prompt: data.description } : undefined,
      });
    }
    const rewrittenIds = texts.map(({ node }) => node.id);
    return [
      ...changes.map((change) => dataPatchChange(nodes.get(change.nodeId)!, change)),
      // Their files have got new revisions.
      ...vevaviNodeUpserts(documents, vevaviId, rewrittenIds),
    ];
  }

  /** A text from before the project had a folder is in no file yet, and only there will it have a history. */
  #keepText(vevaviId: string, node: VevaviDocumentNode, fileJournal: VevaviFileJournalEntry[]): void {
    if (node.filePath || !hasText(node)) return;
    const content = textFileContent(node.data);
    this.#deps.host.bindTextNodeFile({
      vevaviId,
      nodeId: node.id,
      content,
      origin: 'user',
      fileJournal,
      persist: false,
    });
  }
}

interface WrittenText {
  /** As it was before the change. */
  node: VevaviDocumentNode;
  data: VevaviNodeData;
  /** Of the new text. Known beforehand, so that the undo entry can name it. */
  revisionId: string;
}

/** In the trash a card keeps its file as it is: a new one in the canvas folder would stand in the way of its return. */
function hasTextFile({ kind, trashedAt, data }: VevaviDocumentNode): boolean {
  return kind === 'instruction' && !trashedAt && data.draft === undefined && !data.items?.length;
}

/** With assets, the description only says where they are from. */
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
