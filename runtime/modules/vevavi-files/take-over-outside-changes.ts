import { randomUUID } from 'node:crypto';
import { parse } from 'node:path';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import type { VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import { isTextFileName } from '../../../shared/files/node-text-files.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { changedVevaviNodeUpserts } from '../vevavi/application/changed-vevavi-node-upserts.js';
import { refitVevaviGroups } from '../vevavi/application/refit-vevavi-groups.js';
import type { MutateVevavi } from '../vevavi/application/vevavi-mutation-coordinator.js';
import { titleForNodeText } from '../vevavi/domain/vevavi-node-text.js';
import type { ArrivalInParts } from '../vevavi/layout/arrival-rows.js';
import { resolveVevaviNodeSize } from '../vevavi/layout/vevavi-node-size.js';
import type { NodeRevisionRecordInput, NodeRevisionRepository } from '../vevavi/ports/node-revision-repository.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { UnknownFile } from './outside-changes.js';
import { isTextCard, withTextFromOutside } from './text-from-outside.js';
import type { VevaviContentKeeper } from './vevavi-content-keeper.js';
import type { VevaviCardFile, VevaviFileScanHost } from './vevavi-file-hosts.js';
import { type FoundFile, type FoundFileOwner, foundFileRecipe, type VevaviFoundFiles } from './vevavi-found-files.js';

export interface TakeOverDeps {
  documents: VevaviDocumentRepository;
  nodeRevisions: Pick<NodeRevisionRepository, 'record' | 'find' | 'markWorkspaceRevisionMetadataOnly'>;
  foundFiles: VevaviFoundFiles;
  keeper: Pick<VevaviContentKeeper, 'keepWorkspaceRevision' | 'followFile'>;
  mutateVevavi: MutateVevavi;
  now: () => string;
  host: VevaviFileScanHost;
}

export type ExaminedFile = UnknownFile & FoundFile;

export type EditedFile = ExaminedFile & { card: VevaviCardFile };

export type RenamedFile = ExaminedFile & { card: VevaviCardFile };

export interface ExaminedChanges {
  /** Files of cards under new names. */
  renamed?: readonly RenamedFile[];
  missing?: readonly VevaviCardFile[];
  /** Cards that were made for files which have gone again. */
  passed?: readonly VevaviCardFile[];
  edited?: readonly EditedFile[];
  added?: readonly ExaminedFile[];
  /** Where `added` are a part of all that has come. */
  arrival?: ArrivalInParts;
  isByAgent?: boolean;
}

/**
 * Takes changes over as one, and answers the new cards. Undo passes over it unless it is the work of the agent: what
 * somebody does elsewhere is taken back there. Whatever could be wrong with a file has been found out before.
 */
export function takeOverOutsideChanges(
  deps: TakeOverDeps,
  vevaviId: string,
  owner: FoundFileOwner,
  { renamed = [], missing = [], passed = [], edited = [], added = [], arrival, isByAgent = false }: ExaminedChanges,
): string[] {
  const { documents, nodeRevisions, mutateVevavi, now, host } = deps;
  let addedNodeIds: string[] = [];
  mutateVevavi({
    vevaviId,
    read: () => ({ nodes: [] }),
    plan: (document) => document.revise(),
    ...(isByAgent && { reason: host.copy('vevavi.reason.syncDirectory'), isByAgent }),
    isNews: false,
    write: () => {
      for (const file of renamed) followFile(deps, vevaviId, file);
      for (const { nodeId, revisionId } of missing) {
        documents.updateNodeFileMtime(vevaviId, nodeId, null);
        if (revisionId) nodeRevisions.markWorkspaceRevisionMetadataOnly(revisionId);
      }
      for (const file of edited) updateCard(deps, vevaviId, owner, file);
      addedNodeIds = addCards(deps, vevaviId, owner, { added, arrival });
      keepTexts(deps, vevaviId, [
        ...edited.map((file) => ({ ...file, nodeId: file.card.nodeId })),
        ...added.map((file, index) => ({ ...file, nodeId: addedNodeIds[index]! })),
      ]);
      const changedNodeIds = [...missing, ...[...renamed, ...edited].map(({ card }) => card)].map(
        ({ nodeId }) => nodeId,
      );
      const editedIds = edited.map(({ card }) => card.nodeId);
      const groupIds = new Set(
        documents.findDocumentNodes(vevaviId, editedIds).flatMap(({ groupId }) => groupId ?? []),
      );
      const room = refitVevaviGroups(deps, vevaviId, [...groupIds], { nodeIds: editedIds, isByAgent });
      const changes = changedVevaviNodeUpserts(documents, vevaviId, [
        ...changedNodeIds,
        ...addedNodeIds,
        ...room.changedNodeIds,
      ]);
      if (passed.length === 0) return changes;
      const nodeIds = passed.map(({ nodeId }) => nodeId);
      const trashedAt = now();
      documents.markNodesTrashed(
        vevaviId,
        nodeIds.map((id) => ({ id })),
        trashedAt,
      );
      return [...changes, { type: 'nodes.trashed', nodeIds, trashedAt }];
    },
  });
  return addedNodeIds;
}

/** The card keeps its place, group and connections. Its title follows where it was the name of the file. */
function followFile({ documents, keeper, host }: TakeOverDeps, vevaviId: string, file: RenamedFile): void {
  const { card, filePath, mtimeMs } = file;
  const node = documents.findDocumentNode(vevaviId, card.nodeId)!;
  const [before, after] = [parse(card.filePath), parse(filePath)];
  const titles = new Map([
    [before.base, after.base],
    [before.name, after.name],
  ]);
  const givenTitle = titles.get(node.data.title ?? '');
  const data = { ...node.data, ...(givenTitle !== undefined && { title: givenTitle, givenTitle }) };
  documents.updateNodeFileBindingAndData({ vevaviId, nodeId: node.id, filePath, fileMtimeMs: mtimeMs, data });
  const workspace = host.vevaviWorkspace(vevaviId);
  if (workspace) keeper.followFile(workspace, node, file);
}

/** The next program that writes such a file tells nobody before. */
function keepTexts(
  { documents, keeper, host }: TakeOverDeps,
  vevaviId: string,
  files: readonly (ExaminedFile & { nodeId: string })[],
): void {
  const texts = files.filter(({ text }) => text !== undefined);
  const workspace = texts.length > 0 && host.vevaviWorkspace(vevaviId);
  if (!workspace) return;
  for (const { nodeId, path } of texts) {
    keeper.keepWorkspaceRevision(workspace, documents.findDocumentNode(vevaviId, nodeId)!, path);
  }
}

function updateCard(deps: TakeOverDeps, vevaviId: string, owner: FoundFileOwner, file: EditedFile): void {
  const { documents, foundFiles, host } = deps;
  const { card, mtimeMs, text } = file;
  const node = documents.findDocumentNode(vevaviId, card.nodeId)!;
  const isText = isTextCard(documents, node);
  if (isText && text !== undefined) {
    const { data, isTitled } = withTextFromOutside(node.data, text, card);
    documents.updateNodeFromExternalFile(vevaviId, node.id, { kind: node.kind, data, fileMtimeMs: mtimeMs });
    const recipe = { ...foundFileRecipe, ...(isTitled && { isTitled }) };
    recordRevision(deps, vevaviId, node.id, { ...file, filePath: card.filePath }, { contentKind: 'text', recipe });
    return;
  }
  const { contentKind, ...data } = node.data;
  const item = foundFiles.record(owner, card.nodeId, file.item, data.items?.[0]?.id);
  documents.updateNodeFromExternalFile(vevaviId, card.nodeId, {
    kind: item.kind === 'file' ? 'instruction' : 'artifact',
    data: {
      ...data,
      // What is too long for a card can only be read.
      ...(contentKind && !isText && { contentKind }),
      // The name of the file has not changed, but somebody may have renamed the card.
      title: (data.title && text ? titleForNodeText(text, data) : data.title) || item.name,
      // A text that has become too long for a card must not leave it the old one.
      ...(isTextFileName(file.path) && { description: text ?? host.copy('asset.workspaceFileDescription') }),
      items: [item],
    },
    fileMtimeMs: mtimeMs,
  });
  recordRevision(deps, vevaviId, card.nodeId, { ...file, filePath: card.filePath }, { artifactItemId: item.id });
}

function addCards(
  deps: TakeOverDeps,
  vevaviId: string,
  owner: FoundFileOwner,
  { added: files, arrival }: Required<Pick<ExaminedChanges, 'added'>> & Pick<ExaminedChanges, 'arrival'>,
): string[] {
  if (files.length === 0) return [];
  const { documents, foundFiles, host } = deps;
  const cards = files.map((file) => {
    const id = randomUUID();
    const item = foundFiles.record(owner, id, file.item);
    const data: VevaviNodeData = {
      eyebrow: 'NODE FILE',
      title: item.name,
      description: file.text ?? host.copy('asset.workspaceFileDescription'),
      items: [item],
      badge: host.copy('asset.badge.workspace'),
    };
    return { id, kind: item.kind === 'file' ? 'instruction' : 'source', data, item, file } as const;
  });
  // Together: to ask for one after the other would measure the whole canvas again for each of what may be thousands.
  const positions = host.nextVevaviNodePositions(
    vevaviId,
    cards.map((card) => resolveVevaviNodeSize(card)),
    arrival,
  );
  for (const [index, { id, kind, data, item, file }] of cards.entries()) {
    host.insertNode({ vevaviId, id, kind, ...positions[index]!, data });
    documents.updateNodeFileBinding({ vevaviId, nodeId: id, filePath: file.filePath, fileMtimeMs: file.mtimeMs });
    const recipe = { ...foundFileRecipe, looks: looksOf(documents, vevaviId, id) };
    recordRevision(deps, vevaviId, id, file, { artifactItemId: item.id, recipe });
  }
  return cards.map(({ id }) => id);
}

/**
 * Programs put files there for a moment, such as the frames of a film. A card that nobody has touched goes with its file;
 * any other keeps its place, and so does one whose file has never been on this machine.
 */
export function isAsMade(
  { documents, nodeRevisions }: Pick<TakeOverDeps, 'documents' | 'nodeRevisions'>,
  vevaviId: string,
  { nodeId, revisionId, fileMtimeMs }: VevaviCardFile,
): boolean {
  const recipe = fileMtimeMs && revisionId ? nodeRevisions.find(nodeId, revisionId)?.recipe : undefined;
  return isRecord(recipe) && recipe.looks === looksOf(documents, vevaviId, nodeId);
}

function looksOf(documents: TakeOverDeps['documents'], vevaviId: string, nodeId: string): string {
  const { x, y, groupId, data } = documents.findDocumentNode(vevaviId, nodeId)!;
  const relations = documents.listNodeRelations(vevaviId, nodeId);
  return sha256Hex(JSON.stringify([x, y, groupId, data.title, data.description, relations]));
}

function recordRevision(
  { nodeRevisions }: TakeOverDeps,
  vevaviId: string,
  nodeId: string,
  { filePath, contentHash, byteSize }: ExaminedFile,
  content: Pick<NodeRevisionRecordInput, 'contentKind' | 'artifactItemId' | 'recipe'>,
): void {
  nodeRevisions.record(vevaviId, nodeId, {
    origin: 'external',
    availability: 'workspace',
    contentHash,
    byteSize,
    locator: filePath,
    recipe: foundFileRecipe,
    ...content,
  });
}
