/*
 * Stores the content of cards as files in the folder of their canvas and records it as revisions.
 * Texts and items take the same path: find the workspace, choose the file name, let
 * `storeNodeContent` write, then update the row of the card and record the revision. For items,
 * one step writes files and another records the revision, so that many new cards can have their
 * files written before any row. The journal that the caller passes in carries workspace and
 * project from one call to the next.
 */
import { isAbsolute } from 'node:path';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import { copyContent, writeFlushedText } from '../../project-folder/copy-content.js';
import { resolveProjectPath } from '../../project-folder/project-paths.js';
import { takeReadyCopy } from '../../project-folder/ready-copies.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import type { NodeRevisionRepository } from '../vevavi/ports/node-revision-repository.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviFileBindingInput, VevaviFileJournal } from '../vevavi/ports/vevavi-file-binding.js';
import type { ProjectWorkspace, VevaviWorkspace } from '../workspace/project-workspace.js';
import { itemFilePath, textFilePath } from './node-file-name.js';
import { type StoredNodeContent, storeNodeContent } from './store-node-content.js';
import { takeTextRevision } from './text-revisions-ahead.js';
import type { VevaviContentKeeper } from './vevavi-content-keeper.js';
import type { VevaviFileBindingHost } from './vevavi-file-hosts.js';

export interface VevaviFileBindingServiceDependencies {
  documents: Pick<
    VevaviDocumentRepository,
    'findDocumentNode' | 'insertNode' | 'listCardFileNames' | 'updateNodeFileBinding' | 'updateNodeFileBindingAndData'
  >;
  nodeRevisions: Pick<NodeRevisionRepository, 'record'>;
  keeper: VevaviContentKeeper;
  host: VevaviFileBindingHost;
}

/**
 * What `#storeItem` needs once workspace and source are known. New cards come without an
 * `earlierTitle`.
 */
interface ItemContent {
  sessionId: string;
  workspace: VevaviWorkspace;
  /**
   * An absolute path, or one resolved within the project folder.
   */
  source: string;
  node: VevaviDocumentNode;
  item: ArtifactItem;
  earlierTitle?: string;
  journal: VevaviFileJournal;
}

/**
 * `insertNodes` also hands this whole to the documents as the `file` of a new card, which is why
 * path and current revision lie side by side here.
 */
interface StoredItem extends StoredNodeContent {
  workspace: VevaviWorkspace;
  filePath: string;
  currentRevisionId: string;
  /** What the card holds now. */
  data: VevaviNodeData;
}

/** Puts the content of cards into real files, where users and other programs find it. */
export class VevaviFileBindingService {
  readonly #deps: VevaviFileBindingServiceDependencies;

  constructor(deps: VevaviFileBindingServiceDependencies) {
    this.#deps = deps;
  }

  /** Nothing happens, here and in `bind`, when the project of the canvas has no folder. */
  bindText(input: { vevaviId: string; nodeId: string; content: string } & VevaviFileBindingInput): void {
    const { vevaviId, nodeId, content, fileJournal: journal } = input;
    const { documents, nodeRevisions, keeper } = this.#deps;
    const workspace = this.#workspaceOf(vevaviId, journal);
    if (!workspace) return;
    const node = this.#requireNode(vevaviId, nodeId);
    const filePath = textFilePath({ documents, workspace, journal }, node);
    const writeTo = (path: string) => writeFlushedText(path, content);
    // Taking a copy removes it from those written ahead, so this waits until the card is known to
    // exist. The copy must match by hash: if "One" was prepared and the content is "One" with a
    // line break, nothing is taken and the text is stored the usual way.
    const ahead = takeTextRevision(nodeId, content);
    const stored = storeNodeContent(keeper, { workspace, node, filePath, writeTo, ahead, journal });
    documents.updateNodeFileBinding({ vevaviId, nodeId, filePath, fileMtimeMs: stored.fileMtimeMs });
    // Later entries win, so availability and kind are fixed here whatever the stored revision
    // says.
    nodeRevisions.record(vevaviId, nodeId, {
      ...provenance(input),
      ...stored.revision,
      availability: 'managed',
      contentKind: 'text',
    });
  }

  /** Nothing happens either when nobody knows where the file of the item is. */
  bind(
    input: {
      sessionId: string;
      nodeId: string;
      item: ArtifactItem;
      /** Given when the content may have brought a new one. */
      earlierTitle?: string;
    } & VevaviFileBindingInput,
  ): void {
    const { sessionId, nodeId, item, earlierTitle, fileJournal: journal } = input;
    const { documents, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionId);
    const workspace = this.#workspaceOf(vevaviId, journal);
    const source = workspace && this.#findSource(sessionId, item);
    // Returns before anything is written, so a card whose item cannot be found keeps its file, row
    // and revisions.
    if (!workspace || source === undefined) return;
    const node = this.#requireNode(vevaviId, nodeId);
    const stored = this.#storeItem({ sessionId, workspace, source, node, item, earlierTitle, journal });
    const { filePath, fileMtimeMs, data } = stored;
    // The data changes along with the binding, because the item in it has to name the new file.
    documents.updateNodeFileBindingAndData({ vevaviId, nodeId, filePath, fileMtimeMs, data });
    this.#recordItem(stored, input);
  }

  /** Inserts new cards, each with the file of its item unless nobody knows where that is. */
  insertNodes(
    input: {
      sessionId: string;
      cards: readonly { node: VevaviDocumentNode; item: ArtifactItem }[];
    } & VevaviFileBindingInput,
  ): void {
    const { sessionId, cards, fileJournal: journal } = input;
    const { documents, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionId);
    const workspace = this.#workspaceOf(vevaviId, journal);
    // All files come first: rows that are written between them take twice as long.
    const stored = cards.map(({ node, item }) => {
      // A card without a source still takes its place in the list as undefined, so that the index
      // below fits its card.
      const source = workspace && this.#findSource(sessionId, item);
      if (!workspace || source === undefined) return undefined;
      return this.#storeItem({ sessionId, workspace, source, node, item, journal });
    });
    for (const [index, { node, item }] of cards.entries()) {
      const file = stored[index];
      // Without a file the card goes in with the data it came with.
      documents.insertNode({ ...node, vevaviId, ...(file && { data: file.data, file }) });
      if (file) this.#recordItem(file, { ...input, nodeId: node.id, item });
    }
  }

  /** Writes the file of a card and the copy for its revision. The rows are still to be written. */
  #storeItem({ sessionId, workspace, source, node, item, earlierTitle, journal }: ItemContent): StoredItem {
    const { documents, keeper, host } = this.#deps;
    const filePath = itemFilePath({ documents, workspace, journal }, node, item, earlierTitle);
    const { contentHash: expectedHash } = item;
    // A copy that lies ready under the same hash saves reading the source. Without a hash, or when
    // none is ready, the source is copied.
    const writeTo = (path: string) =>
      (expectedHash && takeReadyCopy(expectedHash, path, { isNeverChanged: true })) || copyContent(source, path);
    // With the expected hash, an item whose file holds something else is refused with an error
    // instead of being bound.
    const stored = storeNodeContent(keeper, { workspace, node, filePath, writeTo, source, expectedHash, journal });
    // Looked up once for each journal, so a thousand cards inserted together ask the host a single
    // time.
    journal.project ??= host.getProjectWorkspace(sessionId);
    const data = withOwnFile(node.data, journal.project, item, {
      localPath: stored.file,
      projectRelativePath: `${workspace.directory}/${filePath}`,
    });
    return { ...stored, workspace, filePath, currentRevisionId: stored.revision.id, data };
  }

  #recordItem(
    { workspace, copy, revision }: StoredItem,
    input: { sessionId: string; nodeId: string; item: ArtifactItem } & VevaviFileBindingInput,
  ): void {
    const { keeper, nodeRevisions } = this.#deps;
    const { sessionId, nodeId, item } = input;
    // The version is read from the copy of the revision and not from the card's file, which the
    // next content overwrites. After "sky.png" with "blue" gets the text "Two", the version still
    // yields "blue".
    keeper.readVersionFrom(copy, workspace, sessionId, item);
    // An item that is a file asset is found by its version id, which replaces any locator of the
    // stored revision. Other items rely on the managed copy.
    nodeRevisions.record(workspace.vevaviId, nodeId, {
      ...provenance(input),
      ...revision,
      ...(item.assetRef?.shape === 'file'
        ? { availability: 'asset', locator: item.assetRef.versionId }
        : { availability: 'managed' }),
      contentKind: item.kind,
      artifactItemId: item.id,
    });
  }

  #workspaceOf(vevaviId: string, journal: VevaviFileJournal): VevaviWorkspace | undefined {
    // Once the journal has a workspace, `vevaviId` is no longer looked at, so one journal must
    // serve one canvas. A missing folder is not remembered and is asked for again.
    journal.workspace ??= this.#deps.host.vevaviWorkspace(vevaviId);
    return journal.workspace;
  }

  #requireNode(vevaviId: string, nodeId: string): VevaviDocumentNode {
    // Read afresh from the documents, so that file name and earlier content follow the present
    // row.
    const node = this.#deps.documents.findDocumentNode(vevaviId, nodeId);
    if (!node) throw new Error('Node does not exist');
    // The file of the card is in the trash too, and another card may have taken its name.
    if (node.trashedAt) throw new Error('The file of a Node in the trash cannot be changed');
    return node;
  }

  #findSource(sessionId: string, { localPath, assetRef }: ArtifactItem): string | undefined {
    // A relative path is passed over, as nothing here says what it is relative to. An item with
    // just "sky.png" and no asset therefore has no source.
    if (localPath && isAbsolute(localPath)) return localPath;
    if (assetRef?.shape !== 'file') return undefined;
    const { host } = this.#deps;
    const { folder } = host.getProjectWorkspace(sessionId);
    const location = host.projectFileForVersion(sessionId, assetRef.versionId);
    // A location in another folder is of no use: its relative path would be resolved against the
    // wrong root and could meet a different file.
    return folder && location?.cwdId === folder.id
      ? resolveProjectPath(folder.path, location.projectRelativePath)
      : undefined;
  }
}

function provenance({ origin, recipe, sourceNodeIds, agentRunId }: VevaviFileBindingInput) {
  // Picks the fields by name, so that the journal, the content and the other inputs do not get
  // into the revision.
  return { origin, recipe, sourceNodeIds, agentRunId };
}

/** The data of the card, in which its item names the card's file. */
function withOwnFile(
  data: VevaviNodeData,
  { folder }: ProjectWorkspace,
  item: ArtifactItem,
  { localPath, projectRelativePath }: { localPath: string; projectRelativePath: string },
): VevaviNodeData {
  if (!Array.isArray(data.items)) return data;
  // Without a project folder the item keeps the `projectFile` it had, if any.
  const projectFile = folder && { cwdId: folder.id, projectRelativePath };
  const bound = { ...item, localPath, ...(projectFile && { projectFile }) };
  // Replaces the item by id in a new list and leaves the data passed in unchanged. When the card
  // does not list the item, its items stay the same.
  return { ...data, items: data.items.map((present) => (present.id === item.id ? bound : present)) };
}
