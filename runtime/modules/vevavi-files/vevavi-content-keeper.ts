import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { vevaviFileKind } from '../../project-folder/asset-file-guards.js';
import { copyFileAtomic, type FileContentIdentity, fileContentIdentity } from '../../project-folder/atomic-files.js';
import { managedRevisionPath, projectRelativePath } from '../../project-folder/project-paths.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import { artifactItemSnapshot } from '../assets/artifact-item-snapshot.js';
import type {
  ArtifactVersionReadRepository,
  ArtifactVersionWriteRepository,
} from '../assets/artifact-version-repositories.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import type { NodeRevisionRepository } from '../vevavi/ports/node-revision-repository.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';
import { foundFileRecipe, isNodeText, type VevaviFoundFiles } from './vevavi-found-files.js';

export interface VevaviContentKeeperDependencies {
  nodeRevisions: Pick<
    NodeRevisionRepository,
    'find' | 'record' | 'markWorkspaceRevisionMetadataOnly' | 'preserveWorkspaceRevisionAsManaged'
  >;
  versionReads: Pick<ArtifactVersionReadRepository, 'get'>;
  versionWrites: Pick<ArtifactVersionWriteRepository, 'updateItemSnapshot'>;
  assetFabric: Pick<AssetFabricGateway, 'recordAvailableFileReplica'>;
  foundFiles: VevaviFoundFiles;
}

/** A card as it was before the change that takes its file away. */
type EarlierNode = Pick<VevaviDocumentNode, 'id' | 'filePath' | 'currentRevisionId'>;

/** Sees to it that whatever a card's file held stays available as a revision. Joins the caller's transaction. */
export class VevaviContentKeeper {
  readonly #deps: VevaviContentKeeperDependencies;

  constructor(deps: VevaviContentKeeperDependencies) {
    this.#deps = deps;
  }

  /** Called before the content goes. `file` is where it lies now; without one the card has lost its file. */
  keep(workspace: VevaviWorkspace, node: EarlierNode, file: string | undefined): void {
    const { nodeRevisions } = this.#deps;
    const current = node.currentRevisionId ? nodeRevisions.find(node.id, node.currentRevisionId) : undefined;
    if (!file) {
      if (current) nodeRevisions.markWorkspaceRevisionMetadataOnly(current.id);
      return;
    }
    const identity = fileContentIdentity(file);
    const isCurrent = current?.contentHash === identity.contentHash;
    if (current?.availability === 'workspace' && (isCurrent || !current.contentHash)) {
      this.#copyCurrent(workspace, node, file, identity);
    } else if (!isCurrent || current?.availability === 'metadata_only') {
      this.#recordEdit(workspace, node, file, identity);
    }
  }

  /** From now on the version that the item stands for is read from this copy, whatever happens to its card. */
  readVersionFrom(
    copy: string,
    { vevaviId, sessionId, item }: { vevaviId: string; sessionId: string; item: ArtifactItem },
  ) {
    const { versionReads, versionWrites, assetFabric } = this.#deps;
    const version = versionReads.get(item.id);
    if (version?.item) {
      const snapshot = artifactItemSnapshot({ ...version.item, localPath: copy });
      versionWrites.updateItemSnapshot(version.sessionId, item.id, JSON.stringify(snapshot));
    }
    if (item.assetRef?.shape === 'file') {
      assetFabric.recordAvailableFileReplica(sessionId, item.assetRef.versionId, {
        connectorId: `vevavi.workspace:${vevaviId}`,
        runtimeLocator: copy,
      });
    }
  }

  /** The current revision was only in the file. */
  #copyCurrent(workspace: VevaviWorkspace, node: EarlierNode, file: string, identity: FileContentIdentity): void {
    const { nodeRevisions, versionReads } = this.#deps;
    const { id: revisionId, artifactItemId } = nodeRevisions.find(node.id, node.currentRevisionId!)!;
    const copy = copyToRevisions(workspace, node, revisionId, file);
    const locator = projectRelativePath(workspace.projectRoot, copy);
    nodeRevisions.preserveWorkspaceRevisionAsManaged({ revisionId, locator, ...identity });
    const version = artifactItemId ? versionReads.get(artifactItemId) : undefined;
    if (version?.item) {
      this.readVersionFrom(copy, { ...workspace, sessionId: version.sessionId, item: version.item });
    }
  }

  /** Somebody has changed the file, and no scan has seen it yet. */
  #recordEdit(workspace: VevaviWorkspace, node: EarlierNode, file: string, identity: FileContentIdentity): void {
    const { nodeRevisions, foundFiles } = this.#deps;
    const { vevaviId, projectRoot } = workspace;
    const id = randomUUID();
    const copy = copyToRevisions(workspace, node, id, file);
    const name = basename(copy);
    const isText = isNodeText(name, identity.byteSize);
    // A card can only go back to a medium that is listed as an artifact.
    const owner = isText ? undefined : foundFiles.findOwner(vevaviId);
    const item = owner && foundFiles.record(owner, node.id, foundFiles.examine(owner, projectRoot, copy).item);
    nodeRevisions.record(vevaviId, node.id, {
      id,
      origin: 'external',
      availability: 'managed',
      contentKind: isText ? 'text' : vevaviFileKind(name),
      ...identity,
      locator: projectRelativePath(projectRoot, copy),
      artifactItemId: item?.id,
      recipe: foundFileRecipe,
    });
  }
}

function copyToRevisions(
  { projectRoot }: VevaviWorkspace,
  node: EarlierNode,
  revisionId: string,
  file: string,
): string {
  const fileName = basename(node.filePath!);
  const copy = managedRevisionPath({ projectRoot, nodeId: node.id, revisionId, fileName });
  copyFileAtomic(file, copy);
  return copy;
}
