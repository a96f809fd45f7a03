import { randomUUID } from 'node:crypto';
import { parse } from 'node:path';
import type { VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import { type NodeFileRenameDeps, renameNodeFile } from '../vevavi/application/rename-node-file.js';
import { wholeCoordinate } from '../vevavi/domain/vevavi-position.js';
import { resolveVevaviNodeSize } from '../vevavi/layout/vevavi-node-size.js';
import type { NodeRevisionRepository } from '../vevavi/ports/node-revision-repository.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';
import type { RenamedFile, UnknownFile } from './outside-changes.js';
import type { VevaviContentKeeper } from './vevavi-content-keeper.js';
import type { VevaviCardFile, VevaviFileScanHost } from './vevavi-file-hosts.js';
import { type FoundFile, type FoundFileOwner, foundFileRecipe, type VevaviFoundFiles } from './vevavi-found-files.js';

export interface TakeOverDeps extends NodeFileRenameDeps {
  documents: NodeFileRenameDeps['documents'] &
    Pick<
      VevaviDocumentRepository,
      | 'findDocumentNode'
      | 'updateNodeData'
      | 'updateNodeFileMtime'
      | 'updateNodeFromExternalFile'
      | 'updateNodeFileBinding'
    >;
  nodeRevisions: NodeFileRenameDeps['nodeRevisions'] &
    Pick<NodeRevisionRepository, 'record' | 'markWorkspaceRevisionMetadataOnly'>;
  keeper: VevaviContentKeeper;
  foundFiles: VevaviFoundFiles;
  host: VevaviFileScanHost;
}

export type ExaminedFile = UnknownFile & FoundFile;

export type EditedFile = ExaminedFile & { card: VevaviCardFile };

export interface ExaminedChanges {
  renamed: readonly RenamedFile<ExaminedFile>[];
  missing: readonly VevaviCardFile[];
  edited: readonly EditedFile[];
  added: readonly ExaminedFile[];
}

/** As one change, which the user can undo. It reads no file: whatever could be wrong with one has been found out before. */
export function takeOverOutsideChanges(
  deps: TakeOverDeps,
  workspace: VevaviWorkspace,
  owner: FoundFileOwner,
  { renamed, missing, edited, added }: ExaminedChanges,
): void {
  const { vevaviId } = workspace;
  const { documents, nodeRevisions, host } = deps;
  const texts = edited.filter(({ text }) => text !== undefined);
  const rewrittenTexts = Object.fromEntries(texts.map(({ card }) => [card.nodeId, randomUUID()]));
  host.mutateVevaviDatabase({
    vevaviId,
    reason: host.copy('vevavi.reason.syncDirectory'),
    rewrittenTexts,
    mutation: () => {
      for (const { card, file } of renamed) renameCard(deps, workspace, card, file);
      for (const { nodeId, revisionId } of missing) {
        documents.updateNodeFileMtime(vevaviId, nodeId, null);
        if (revisionId) nodeRevisions.markWorkspaceRevisionMetadataOnly(revisionId);
      }
      for (const file of edited) updateCard(deps, vevaviId, owner, file, rewrittenTexts[file.card.nodeId]);
      if (added.length > 0) addCards(deps, vevaviId, owner, added);
    },
  });
}

/** The card stays what and where it is. Its title follows as long as it is the name of the file. */
function renameCard(
  deps: TakeOverDeps,
  workspace: VevaviWorkspace,
  { nodeId, filePath }: VevaviCardFile,
  file: ExaminedFile,
): void {
  const { documents, keeper } = deps;
  const { vevaviId } = workspace;
  renameNodeFile(deps, workspace, nodeId, file.filePath);
  const node = documents.findDocumentNode(vevaviId, nodeId)!;
  const [from, to] = [parse(filePath), parse(file.filePath)];
  const names = new Map([
    [from.name, to.name],
    [from.base, to.base],
  ]);
  const follow = (name: string) => names.get(name) ?? name;
  const { title, items } = node.data;
  documents.updateNodeData(vevaviId, nodeId, {
    ...node.data,
    title: follow(title),
    ...(items && { items: items.map((item) => ({ ...item, name: follow(item.name) })) }),
  });
  keeper.followFile(workspace, node, file.path);
}

function updateCard(
  deps: TakeOverDeps,
  vevaviId: string,
  owner: FoundFileOwner,
  file: EditedFile,
  revisionId: string | undefined,
): void {
  const { documents, foundFiles } = deps;
  const { card, mtimeMs, text } = file;
  const { data } = documents.findDocumentNode(vevaviId, card.nodeId)!;
  const item = foundFiles.record(owner, card.nodeId, file.item, data.items?.[0]?.id);
  documents.updateNodeFromExternalFile(vevaviId, card.nodeId, {
    kind: item.kind === 'file' ? 'instruction' : 'artifact',
    data: { ...data, title: item.name, ...(text !== undefined && { description: text }), items: [item] },
    fileMtimeMs: mtimeMs,
  });
  recordRevision(deps, vevaviId, card.nodeId, { ...file, filePath: card.filePath, item }, revisionId);
}

/** What stands between two cards that follow from nothing. */
const gap = 96;

/** How many stand in a row, unless there are so many files that the rows would make a tower. */
const usualRow = 10;

/** To the right of everything else: in a row, or in several when somebody has put a whole collection into the folder. */
function addCards(deps: TakeOverDeps, vevaviId: string, owner: FoundFileOwner, files: readonly ExaminedFile[]): void {
  const { documents, foundFiles, host } = deps;
  // To ask for the next place of each would measure the whole canvas again, for what may be thousands of files.
  const first = host.nextVevaviNodePosition(vevaviId);
  const rowLength = Math.max(usualRow, Math.ceil(Math.sqrt(files.length)));
  let position = first;
  let bottom = first.y;
  for (const [index, file] of files.entries()) {
    if (index > 0 && index % rowLength === 0) position = { x: first.x, y: wholeCoordinate(bottom + gap) };
    const id = randomUUID();
    const item = foundFiles.record(owner, id, file.item);
    const kind = item.kind === 'file' ? 'instruction' : 'source';
    const data: VevaviNodeData = {
      eyebrow: 'NODE FILE',
      title: item.name,
      description: file.text ?? host.copy('asset.workspaceFileDescription'),
      items: [item],
      badge: host.copy('asset.badge.workspace'),
    };
    host.insertNode({ vevaviId, id, kind, ...position, data });
    documents.updateNodeFileBinding({ vevaviId, nodeId: id, filePath: file.filePath, fileMtimeMs: file.mtimeMs });
    recordRevision(deps, vevaviId, id, { ...file, item });
    const { width, height } = resolveVevaviNodeSize({ id, kind, data });
    bottom = Math.max(bottom, position.y + height);
    position = { x: wholeCoordinate(position.x + width + gap), y: position.y };
  }
}

function recordRevision(
  { nodeRevisions }: TakeOverDeps,
  vevaviId: string,
  nodeId: string,
  { filePath, contentHash, byteSize, item }: ExaminedFile,
  id?: string,
): void {
  nodeRevisions.record(vevaviId, nodeId, {
    id,
    origin: 'external',
    availability: 'workspace',
    contentHash,
    byteSize,
    locator: filePath,
    artifactItemId: item.id,
    recipe: foundFileRecipe,
  });
}
