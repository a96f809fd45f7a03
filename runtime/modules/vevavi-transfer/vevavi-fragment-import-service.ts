import type { ArtifactItem, AssetAccessDescriptor } from '../../../shared/contracts/assets.js';
import type { VevaviEdge, VevaviNodeData, VevaviNodeDraft, VevaviRelation } from '../../../shared/contracts/vevavi.js';
import type { VevaviChange } from '../../../shared/contracts/vevavi-document.js';
import { promptReferenceToken, replaceReferenceTokens } from '../../../shared/generation/prompt-references.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { withCopiesAhead } from '../../project-folder/copies-ahead.js';
import type { ProjectArtifactDeliveryService } from '../artifact-delivery/project-artifact-delivery-service.js';
import type { ArtifactVersionWriteRepository } from '../assets/artifact-version-repositories.js';
import { changedVevaviNodeUpserts } from '../vevavi/application/changed-vevavi-node-upserts.js';
import { textFileContent } from '../vevavi/application/created-node-data.js';
import { groupByPlace } from '../vevavi/application/group-by-place.js';
import { layOnTop } from '../vevavi/application/lay-on-top.js';
import { countGroupMembers } from '../vevavi/application/refit-vevavi-groups.js';
import type { MutateVevavi } from '../vevavi/application/vevavi-mutation-coordinator.js';
import { projectVevaviContentEdges } from '../vevavi/domain/project-vevavi-content-edges.js';
import { relationKey } from '../vevavi/domain/relation-graph.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import type { PlaceOfCopies } from '../vevavi/layout/places-at-hand.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviFileBindingInput } from '../vevavi/ports/vevavi-file-binding.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import { withTextRevisionsAhead } from '../vevavi-files/text-revisions-ahead.js';
import type { VevaviFileBindingService } from '../vevavi-files/vevavi-file-binding-service.js';
import { asWrittenText, showsTextFile } from './texts-of-files.js';
import type { VevaviFragment, VevaviFragmentNode } from './vevavi-fragment.js';

export interface VevaviFragmentImportDependencies {
  documents: VevaviDocumentRepository;
  mutateVevavi: MutateVevavi;
  files: Pick<VevaviFileBindingService, 'bind' | 'bindText'>;
  projectFiles: Pick<
    ProjectArtifactDeliveryService,
    'prepareProjectArtifactDeliveries' | 'syncGeneratedArtifactsToProject'
  >;
  versionWrites: Pick<ArtifactVersionWriteRepository, 'findParentsInSessionVevavi'>;
  createId: () => string;
  host: Pick<VevaviHost, 'recordArtifactVersion' | 'measuredVevaviNodeSizes' | 'vevaviWorkspace' | 'copy'>;
}

export interface PreparedVevaviFragment {
  /** The conversation to which the new versions belong. */
  sessionId: string;
  vevaviId: string;
  /** What the list of changes shows. */
  reason: string;
  fragment: Pick<VevaviFragment, 'nodes' | 'edges'>;
  /** What to add to the positions in the fragment, asked for when nothing else can change the canvas any more. */
  chooseOrigin: () => PlaceOfCopies;
  /** Absent when the cards come from outside the workspace. */
  sourceVevaviId?: string;
  /** The files of the copied items, by the id of each. */
  sourceFiles: ReadonlyMap<string, AssetAccessDescriptor>;
}

/** The new nodes, in the order of the fragment. */
export interface VevaviFragmentImportResult {
  nodeIds: string[];
  groupIds: string[];
}

interface PlacedVevaviFragment extends VevaviFragmentImportResult {
  /** Media of cards that hold several, and so have no file of their own in the folder of the canvas. */
  withoutOwnFile: ArtifactItem[];
}

/** The ids of the new cards, by those that were copied. */
type CardIds = ReadonlyMap<string, string>;

interface NewCard {
  id: string;
  groupId?: string;
  source: VevaviFragmentNode;
  items?: ArtifactItem[];
}

const recipe = { provider: 'local.vevavi.reference' };

/** Puts copies of cards on a canvas, with ids, versions and files of their own. */
export class VevaviFragmentImportService {
  readonly #deps: VevaviFragmentImportDependencies;

  constructor(deps: VevaviFragmentImportDependencies) {
    this.#deps = deps;
  }

  /** All of the fragment, or nothing. Files are copied and written before, while others get their turn. */
  async importFragment(given: PreparedVevaviFragment): Promise<VevaviFragmentImportResult> {
    const { sessionId } = given;
    const { withoutOwnFile, ...result } = await this.#importAfterFiles(withTextsOfLostFiles(given));
    if (withoutOwnFile.length > 0) {
      const delivery = { role: 'source', strict: false } as const;
      await this.#deps.projectFiles.syncGeneratedArtifactsToProject(sessionId, withoutOwnFile, delivery);
    }
    return result;
  }

  async #importAfterFiles(prepared: PreparedVevaviFragment): Promise<PlacedVevaviFragment> {
    const { createId, host } = this.#deps;
    const workspace = host.vevaviWorkspace(prepared.vevaviId);
    const ids: CardIds = new Map(prepared.fragment.nodes.map(({ sourceNodeId }) => [sourceNodeId, createId()]));
    if (!workspace) return this.#importNow(prepared, ids);
    const files = [...prepared.sourceFiles.values()].map(({ runtimeLocator }) => runtimeLocator);
    const texts = prepared.fragment.nodes.flatMap((node) => {
      const text = textOf(node);
      return text === undefined ? [] : [{ nodeId: ids.get(node.sourceNodeId)!, text }];
    });
    const { projectRoot } = workspace;
    return withTextRevisionsAhead(workspace, texts, () =>
      withCopiesAhead({ files, texts: texts.map(({ text }) => text), projectRoot }, () =>
        this.#importNow(prepared, ids),
      ),
    );
  }

  #importNow(prepared: PreparedVevaviFragment, ids: CardIds): PlacedVevaviFragment {
    const { mutateVevavi, projectFiles, createId } = this.#deps;
    const { sessionId, vevaviId, reason, fragment } = prepared;
    const origin = prepared.chooseOrigin();
    const edges = this.#relationsOf(prepared, ids).map((relation) => ({ id: createId(), ...relation }));
    const withoutOwnFile: ArtifactItem[] = [];
    mutateVevavi({
      vevaviId,
      reason,
      isNeverRepeated: true,
      plan(document) {
        const nodes = fragment.nodes.map(({ sourceNodeId, kind, groupSourceNodeId, position, data }) => ({
          id: ids.get(sourceNodeId)!,
          kind,
          ...(groupSourceNodeId && { groupId: ids.get(groupSourceNodeId) }),
          x: Math.round(origin.x + position.x),
          y: Math.round(origin.y + position.y),
          data,
        }));
        return document.createNodes(nodes);
      },
      write: (plan, { before, fileJournal }) => {
        const cards = fragment.nodes.map((source): NewCard => {
          const id = ids.get(source.sourceNodeId)!;
          return { id, source, items: source.data.items?.map((item) => this.#copyItem(prepared, id, item)) };
        });
        const cardOrigin = this.#originOf(prepared);
        const rename = renaming(ids, cardOrigin);
        this.#insert(vevaviId, plan.nodes, newData(cards, cardOrigin, rename), edges);
        for (const card of cards) this.#bindFile(prepared, card, { ...madeAs(card, ids, rename), fileJournal });
        const ofSeveral = cards.flatMap(({ items = [] }) => (items.length > 1 ? items : []));
        withoutOwnFile.push(...ofSeveral.filter(({ assetRef }) => assetRef));
        projectFiles.prepareProjectArtifactDeliveries(sessionId, withoutOwnFile, 'source');
        const regrouped = groupByPlace(this.#deps, vevaviId, {
          nodes: before.nodes,
          cards: plan.nodes,
          hand: origin.hand,
        });
        const raised = layOnTop(this.#deps.documents, vevaviId, { nodeIds: [...ids.values()] });
        return this.#tell(vevaviId, { cards, regrouped: [...regrouped, ...raised], edges });
      },
    });
    const groups = fragment.nodes.filter(({ kind }) => kind === 'group');
    return {
      nodeIds: [...ids.values()],
      groupIds: groups.map((group) => ids.get(group.sourceNodeId)!),
      withoutOwnFile,
    };
  }

  /**
   * The relations of the copies, in the order in which the originals have them. On its own canvas, a copy is made from the
   * same cards as the original. Other lines that lead to that have been drawn to it alone.
   */
  #relationsOf({ vevaviId, sourceVevaviId, fragment }: PreparedVevaviFragment, ids: CardIds): VevaviRelation[] {
    const { documents } = this.#deps;
    const copied = fragment.edges.map(({ sourceNodeId, targetNodeId }) => ({
      source: ids.get(sourceNodeId)!,
      target: ids.get(targetNodeId)!,
    }));
    if (sourceVevaviId !== vevaviId) return copied;
    const present = projectVevaviContentEdges(
      documents.listActiveNodeKinds(vevaviId),
      documents.listDocumentEdges(vevaviId),
    );
    const isCopied = new Set(copied.map(relationKey));
    const made = new Set(
      fragment.nodes.flatMap(({ sourceNodeId, data, recipe }) => (data.draft || recipe ? [sourceNodeId] : [])),
    );
    // The originals may have been changed since they were copied: among the copies, what was copied counts.
    const kept = present.flatMap(({ source, target }) => {
      const relation = { source: ids.get(source) ?? source, target: ids.get(target)! };
      const isKept = ids.has(source) ? isCopied.delete(relationKey(relation)) : made.has(target);
      return isKept ? [relation] : [];
    });
    return [...kept, ...copied.filter((relation) => isCopied.has(relationKey(relation)))];
  }

  /** Copies an item as a new version. What has no file, such as a result that never came, is copied as it is. */
  #copyItem({ sessionId, sourceVevaviId, sourceFiles }: PreparedVevaviFragment, nodeId: string, item: ArtifactItem) {
    const { versionWrites, createId, host } = this.#deps;
    const { assetRef, version, versionFamilyId, parentItemIds, parentItemCount, ...content } = item;
    const copy = { ...content, id: createId() };
    const file = sourceFiles.get(item.id);
    if (!file) return copy;
    const { runtimeLocator: localPath, totalBytes: size, contentHash } = file;
    return host.recordArtifactVersion({
      sessionId,
      vevaviNodeId: nodeId,
      item: { ...copy, localPath, size, contentHash },
      metadata: {
        ...recipe,
        parameters: { sourceItemId: item.id, sourceSessionId: file.sessionId, sourceVevaviId },
        // A card of another canvas has none here, nor has one from the library.
        parentItemIds: versionWrites.findParentsInSessionVevavi(sessionId, [item.id]).map(({ itemId }) => itemId),
        relation: 'informed_by',
      },
    });
  }

  #originOf({ vevaviId, sourceVevaviId }: PreparedVevaviFragment): CardOrigin {
    const { documents, host } = this.#deps;
    const isElsewhere = sourceVevaviId !== vevaviId;
    if (sourceVevaviId === undefined) return { isElsewhere, titleOf: () => '' };
    const titleOf = (nodeId: string) => documents.findNodeRecord(sourceVevaviId, nodeId)?.data.title ?? '';
    return { isElsewhere, titleOf, badge: host.copy('asset.badge.reusedReference') };
  }

  #insert(
    vevaviId: string,
    nodes: readonly VevaviDocumentNode[],
    data: ReadonlyMap<string, VevaviNodeData>,
    edges: readonly VevaviEdge[],
  ): void {
    const { documents } = this.#deps;
    for (const { id, kind, x, y } of nodes) documents.insertNode({ id, vevaviId, kind, x, y, data: data.get(id)! });
    const members = nodes.flatMap(({ id, groupId }) => (groupId ? { nodeId: id, groupId } : []));
    documents.updateNodeGroups(vevaviId, members);
    for (const edge of edges) documents.insertEdgeIfMissing({ ...edge, vevaviId });
  }

  #bindFile(
    { sessionId, vevaviId, sourceFiles }: PreparedVevaviFragment,
    { id: nodeId, source, items = [] }: NewCard,
    made: Pick<VevaviFileBindingInput, 'origin' | 'recipe' | 'fileJournal'>,
  ): void {
    const { files } = this.#deps;
    const binding = { nodeId, ...made };
    const [item] = items;
    const content = textOf(source);
    if (content !== undefined) files.bindText({ ...binding, vevaviId, content });
    else if (item && items.length === 1 && sourceFiles.has(source.data.items![0]!.id)) {
      files.bind({ ...binding, sessionId, item });
    }
  }

  #tell(
    vevaviId: string,
    {
      cards,
      regrouped,
      edges,
    }: { cards: readonly NewCard[]; regrouped: readonly string[]; edges: readonly VevaviEdge[] },
  ): VevaviChange[] {
    const groupIds = cards.filter(({ source }) => source.kind === 'group').map(({ id }) => id);
    const countedIds = countGroupMembers(this.#deps.documents, vevaviId, groupIds);
    const nodeIds = new Set([...cards.map(({ id }) => id), ...regrouped, ...countedIds]);
    return [
      ...changedVevaviNodeUpserts(this.#deps.documents, vevaviId, [...nodeIds]),
      ...edges.map((edge) => ({ type: 'edge.upsert' as const, edge })),
    ];
  }
}

function withTextsOfLostFiles(prepared: PreparedVevaviFragment): PreparedVevaviFragment {
  const { fragment, sourceFiles } = prepared;
  const isLost = (node: VevaviFragmentNode) => showsTextFile(node) && !sourceFiles.has(node.data.items![0]!.id);
  const nodes = fragment.nodes.map((node) => (isLost(node) ? asWrittenText(node) : node));
  return { ...prepared, fragment: { ...fragment, nodes } };
}

/** The place from which the copied cards come. */
interface CardOrigin {
  isElsewhere: boolean;
  /** How a card is called there that was not copied along. */
  titleOf(nodeId: string): string;
  /** What is written on media that stand on a canvas of this workspace already. */
  badge?: string;
}

const referenceSet = (count: number) => `REFERENCE SET · ${count} ${count === 1 ? 'ASSET' : 'ASSETS'}`;

/** What the file of a text card will hold. */
function textOf({ kind, data }: VevaviFragmentNode): string | undefined {
  const isText = kind === 'instruction' && data.draft === undefined && !data.items?.length;
  return isText ? textFileContent(data) : undefined;
}

/** Lets a prompt name the copies of the cards that it names. */
function renaming(ids: CardIds, { isElsewhere, titleOf }: CardOrigin): (prompt: string) => string {
  return (prompt) =>
    replaceReferenceTokens(prompt, (nodeId, token) => {
      const copy = ids.get(nodeId);
      if (copy !== undefined) return promptReferenceToken(copy);
      return isElsewhere ? titleOf(nodeId) : token;
    });
}

/** How the copied card was made, so that the copy can be made anew like its original. */
function madeAs(
  { source }: NewCard,
  ids: CardIds,
  rename: (prompt: string) => string,
): Pick<VevaviFileBindingInput, 'origin' | 'recipe'> {
  if (!isRecord(source.recipe)) {
    // The text alone is all that is in its file.
    const isTextAlone = source.data.contentKind === 'text';
    return { origin: 'import', recipe: { ...recipe, ...(isTextAlone && { output: 'text' }) } };
  }
  return { origin: 'agent', recipe: renamedRecipe(source.recipe, ids, rename) };
}

/** Undo takes a copy away: the order that was paid for stays with the original. */
function renamedRecipe(
  { parameters, externalExecutionId, ...made }: Record<string, unknown>,
  ids: CardIds,
  rename: (prompt: string) => string,
): Record<string, unknown> {
  if (!isRecord(parameters)) return { ...made, parameters };
  const { writtenPrompt, sourceNodeIds } = parameters;
  return {
    ...made,
    parameters: {
      ...parameters,
      ...(typeof writtenPrompt === 'string' && { writtenPrompt: rename(writtenPrompt) }),
      ...(Array.isArray(sourceNodeIds) && { sourceNodeIds: sourceNodeIds.map((id) => ids.get(id) ?? id) }),
    },
  };
}

/** Where the data of a card name something that was copied with it, those of the copy name the copy. */
function newData(
  cards: readonly NewCard[],
  { isElsewhere, badge }: CardOrigin,
  rename: (prompt: string) => string,
): Map<string, VevaviNodeData> {
  const itemIds = new Map<unknown, string>();
  const versionIds = new Map<unknown, string | undefined>();
  for (const { source, items = [] } of cards) {
    for (const [index, item] of items.entries()) {
      const original = source.data.items![index]!;
      itemIds.set(original.id, item.id);
      versionIds.set(original.assetRef?.versionId, item.assetRef?.versionId);
    }
  }
  return new Map(
    cards.map(({ id, source: { data }, items }) => {
      const { referenceArtifactItemId, draft, prompt, ...kept } = data;
      const reference = itemIds.get(referenceArtifactItemId) ?? (isElsewhere ? undefined : referenceArtifactItemId);
      return [
        id,
        {
          ...kept,
          ...(items && { items }),
          ...(items?.length && badge && { eyebrow: referenceSet(items.length), badge }),
          ...(reference !== undefined && { referenceArtifactItemId: reference }),
          ...(prompt !== undefined && { prompt: rename(prompt) }),
          ...(draft !== undefined && { draft: draftFor(draft, { versionIds, rename, isElsewhere }) }),
        },
      ];
    }),
  );
}

/**
 * The draft of a copied card: on another canvas, one that is to change a picture which was not copied starts without
 * it.
 */
function draftFor(
  draft: VevaviNodeDraft,
  {
    versionIds,
    rename,
    isElsewhere,
  }: {
    versionIds: ReadonlyMap<unknown, string | undefined>;
    rename(prompt: string): string;
    isElsewhere: boolean;
  },
): VevaviNodeDraft {
  // The fragment may come from anybody.
  if (typeof draft !== 'object' || draft === null) return draft;
  const members = Object.entries(draft).flatMap(([name, value]: [string, unknown]) => {
    if (name === 'prompt' && typeof value === 'string') return [[name, rename(value)]];
    if (typeof value !== 'object' || value === null || !('sourceVersionId' in value)) return [[name, value]];
    const sourceVersionId = versionIds.get(value.sourceVersionId) ?? (isElsewhere ? undefined : value.sourceVersionId);
    return sourceVersionId === undefined ? [] : [[name, { ...value, sourceVersionId }]];
  });
  return Object.fromEntries(members);
}
