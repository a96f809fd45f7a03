import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import { vevaviFileKind } from '../../../platform/vevavi-file-kind.js';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { NodeRevision } from '../../../shared/contracts/vevavi.js';
import { isNodeText } from '../../../shared/files/node-text-files.js';
import { copyFileAtomic, type FileContentIdentity, fileContentIdentity } from '../../project-folder/atomic-files.js';
import { managedRevisionPath } from '../../project-folder/node-file-places.js';
import { projectRelativePath } from '../../project-folder/project-paths.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import type {
  ArtifactVersionReadRepository,
  ArtifactVersionWriteRepository,
} from '../assets/artifact-version-repositories.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import type { NodeRevisionRepository } from '../vevavi/ports/node-revision-repository.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';
import { foundFileRecipe, type VevaviFoundFiles } from './vevavi-found-files.js';

export interface VevaviContentKeeperDependencies {
  nodeRevisions: Pick<
    NodeRevisionRepository,
    | 'find'
    | 'record'
    | 'markWorkspaceRevisionMetadataOnly'
    | 'preserveWorkspaceRevisionAsManaged'
    | 'restoreWorkspaceLocator'
  >;
  versionReads: Pick<ArtifactVersionReadRepository, 'get'>;
  versionWrites: Pick<ArtifactVersionWriteRepository, 'readFrom'>;
  assetFabric: Pick<AssetFabricGateway, 'recordAvailableFileReplica'>;
  foundFiles: VevaviFoundFiles;
}

/** What a card's file holds before a change takes it away. */
interface EarlierContent extends FileContentIdentity {
  workspace: VevaviWorkspace;
  node: VevaviDocumentNode;
  /** Where the content lies now. */
  file: string;
}

/** Sees to it that whatever a card's file held stays available as a revision. Joins the caller's transaction. */
export class VevaviContentKeeper {
  readonly #deps: VevaviContentKeeperDependencies;

  constructor(deps: VevaviContentKeeperDependencies) {
    this.#deps = deps;
  }

  /**
   * Called before the content goes. `node` is the card as it was before the change, and `file` where its content lies now;
   * without one the card has lost its file.
   */
  preserveCurrentWorkspaceRevision(
    workspace: VevaviWorkspace,
    node: VevaviDocumentNode,
    file: string | undefined,
  ): void {
    const { nodeRevisions } = this.#deps;
    const current = node.currentRevisionId ? nodeRevisions.find(node.id, node.currentRevisionId) : undefined;
    if (!file) {
      if (current) nodeRevisions.markWorkspaceRevisionMetadataOnly(current.id);
      return;
    }
    const content = { workspace, node, file, ...fileContentIdentity(file) };
    const isCurrent = current?.contentHash === content.contentHash;
    if (current?.availability === 'workspace' && (isCurrent || !current.contentHash)) this.#copy(current, content);
    else if (!isCurrent || current?.availability === 'metadata_only') this.#recordEdit(content);
  }

  /**
   * Copies a version that is only in the file of its card, so that it can be brought back, whoever writes there next. It
   * stays there alone when it cannot be copied now: nobody should be kept from seeing the canvas.
   */
  keepWorkspaceRevision(workspace: VevaviWorkspace, node: VevaviDocumentNode, file: string): void {
    const revision = node.currentRevisionId
      ? this.#deps.nodeRevisions.find(node.id, node.currentRevisionId)
      : undefined;
    if (revision?.availability !== 'workspace') return;
    let content: EarlierContent;
    let copy: string;
    try {
      content = { workspace, node, file, ...fileContentIdentity(file) };
      // Somebody has written it again, which the next scan takes over.
      if (content.contentHash !== revision.contentHash) return;
      copy = copyToRevisions(content, revision.id);
    } catch (error) {
      console.warn(`A version of "${node.filePath}" has no copy`, error);
      return;
    }
    this.#preserve(revision, content, copy);
  }

  /** Somebody has given the file of the card another name. */
  followFile(
    workspace: VevaviWorkspace,
    node: VevaviDocumentNode,
    { path, filePath }: { path: string; filePath: string },
  ) {
    const { nodeRevisions, versionReads } = this.#deps;
    const revision = node.currentRevisionId ? nodeRevisions.find(node.id, node.currentRevisionId) : undefined;
    if (revision?.availability !== 'workspace') return;
    nodeRevisions.restoreWorkspaceLocator(revision.id, filePath);
    const version = revision.artifactItemId ? versionReads.get(revision.artifactItemId) : undefined;
    if (version?.item) this.readVersionFrom(path, workspace, version.sessionId, version.item);
  }

  /** Makes the version that the item stands for be read from this copy, whatever happens to its card. */
  readVersionFrom(copy: string, { vevaviId }: VevaviWorkspace, sessionId: string, item: ArtifactItem): void {
    const { versionWrites, assetFabric } = this.#deps;
    versionWrites.readFrom(item.id, copy);
    if (item.assetRef?.shape !== 'file') return;
    const replica = { connectorId: `vevavi.workspace:${vevaviId}`, runtimeLocator: copy };
    try {
      assetFabric.recordAvailableFileReplica(sessionId, item.assetRef.versionId, replica);
    } catch (error) {
      // Its library may have been deleted with another project. That must not keep anybody from changing a card.
      console.warn(`The library goes on reading "${item.name}" from where it was`, error);
    }
  }

  /** The revision was only in the file. */
  #copy(revision: NodeRevision, content: EarlierContent): void {
    this.#preserve(revision, content, copyToRevisions(content, revision.id));
  }

  #preserve({ id: revisionId, artifactItemId }: NodeRevision, content: EarlierContent, copy: string): void {
    const { nodeRevisions, versionReads } = this.#deps;
    const { workspace, contentHash, byteSize } = content;
    const locator = projectRelativePath(workspace.projectRoot, copy);
    nodeRevisions.preserveWorkspaceRevisionAsManaged({ revisionId, locator, contentHash, byteSize });
    const version = artifactItemId ? versionReads.get(artifactItemId) : undefined;
    if (version?.item) this.readVersionFrom(copy, workspace, version.sessionId, version.item);
  }

  /** Somebody has changed the file, and no scan has seen it yet. */
  #recordEdit(content: EarlierContent): void {
    const { nodeRevisions, foundFiles } = this.#deps;
    const { workspace, node, contentHash, byteSize } = content;
    const { vevaviId, projectRoot } = workspace;
    const id = randomUUID();
    const copy = copyToRevisions(content, id);
    const locator = projectRelativePath(projectRoot, copy);
    const isText = isNodeText(copy, byteSize);
    // A card can only go back to a medium that is listed as an artifact.
    const owner = isText ? undefined : foundFiles.findOwner(vevaviId);
    const item =
      owner &&
      foundFiles.record(owner, node.id, foundFiles.examine(owner, { path: copy, projectRelativePath: locator }).item);
    nodeRevisions.record(vevaviId, node.id, {
      id,
      contentHash,
      byteSize,
      origin: 'external',
      availability: 'managed',
      contentKind: isText ? 'text' : vevaviFileKind(copy),
      locator,
      artifactItemId: item?.id,
      recipe: foundFileRecipe,
    });
  }
}

function copyToRevisions({ workspace, node, file }: EarlierContent, revisionId: string): string {
  const { projectRoot } = workspace;
  const fileName = basename(node.filePath!);
  const copy = managedRevisionPath({ projectRoot, nodeId: node.id, revisionId, fileName });
  copyFileAtomic(file, copy);
  return copy;
}
