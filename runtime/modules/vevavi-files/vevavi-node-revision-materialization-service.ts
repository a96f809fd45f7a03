import { existsSync, readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { NodeRevision } from '../../../shared/contracts/vevavi.js';
import { isNodeText } from '../../../shared/files/node-text-files.js';
import { fileContentIdentity } from '../../project-folder/atomic-files.js';
import { managedRevisionPath } from '../../project-folder/node-file-places.js';
import { resolveProjectPath, resolveVevaviPath } from '../../project-folder/project-paths.js';
import type { AssetFabricGateway, AssetVersionDetail } from '../asset-fabric/asset-fabric.js';
import type { ArtifactVersionReadRepository } from '../assets/artifact-version-repositories.js';
import type { VevaviWorkspace } from '../workspace/project-workspace.js';

export interface VevaviNodeRevisionMaterializationDependencies {
  versionReads: Pick<ArtifactVersionReadRepository, 'get'>;
  assetFabric: Pick<AssetFabricGateway, 'getVersion' | 'resolveReplicaForRuntime'>;
}

/** Finds again what a card once held. */
export class VevaviNodeRevisionMaterializationService {
  readonly #deps: VevaviNodeRevisionMaterializationDependencies;

  constructor(deps: VevaviNodeRevisionMaterializationDependencies) {
    this.#deps = deps;
  }

  /** A file with the content of the revision, and its hash. Fails when the content is lost or no longer the same. */
  contentOf(
    sessionId: string,
    workspace: VevaviWorkspace,
    revision: NodeRevision,
  ): { source: string; contentHash: string } {
    const source = this.#locate(sessionId, workspace, revision);
    if (!existsSync(source)) throw new Error('Revision content file is unavailable');
    const { contentHash } = fileContentIdentity(source);
    if (revision.contentHash && revision.contentHash !== contentHash) {
      throw new Error('Revision content integrity validation failed');
    }
    return { source, contentHash };
  }

  /** The card's own copy of a text. Nothing when it is lost or no longer the same. */
  findText({ projectRoot }: VevaviWorkspace, revision: NodeRevision): string | undefined {
    const { availability, contentKind, contentHash, byteSize, locator } = revision;
    if (availability !== 'managed' || !locator) return undefined;
    // Nobody has said what a file from outside holds.
    const isText = contentKind ? contentKind === 'text' : isNodeText(locator, byteSize ?? Infinity);
    if (!isText) return undefined;
    const copy = resolveProjectPath(projectRoot, locator);
    return existsSync(copy) && fileContentIdentity(copy).contentHash === contentHash ? copy : undefined;
  }

  /** What the card showed for the revision. Nothing for a text. */
  vevaviItem(sessionId: string, { availability, locator, artifactItemId }: NodeRevision): ArtifactItem | undefined {
    const recorded = artifactItemId ? this.#deps.versionReads.get(artifactItemId)?.item : undefined;
    if (recorded || availability !== 'asset' || !locator) return recorded;
    const version = this.#findVersion(sessionId, locator);
    return version?.shape === 'file' ? itemOf(version, artifactItemId) : undefined;
  }

  #locate(sessionId: string, { projectRoot, vevaviRoot }: VevaviWorkspace, revision: NodeRevision): string {
    const { availability, locator } = revision;
    if (availability === 'metadata_only' || !locator) {
      throw new Error('This Revision retains metadata only and cannot restore content');
    }
    if (availability === 'managed') return resolveProjectPath(projectRoot, locator);
    if (availability === 'workspace') return resolveVevaviPath(vevaviRoot, locator);
    return findCopy(projectRoot, revision) ?? this.#locateAsset(sessionId, locator);
  }

  #locateAsset(sessionId: string, versionId: string): string {
    const { state, runtimeLocator } = this.#deps.assetFabric.resolveReplicaForRuntime(sessionId, versionId);
    if (state !== 'available') throw new Error('The immutable Asset for this Revision is unavailable');
    return runtimeLocator;
  }

  #findVersion(sessionId: string, versionId: string): AssetVersionDetail | undefined {
    try {
      return this.#deps.assetFabric.getVersion(sessionId, versionId);
    } catch {
      // Deleted, or not for this conversation: the caller says that the card cannot show the revision.
      return undefined;
    }
  }
}

/** The card's own copy, which is there whatever has become of the library. */
function findCopy(projectRoot: string, { id: revisionId, nodeId }: NodeRevision): string | undefined {
  const folder = dirname(managedRevisionPath({ projectRoot, nodeId, revisionId, fileName: '' }));
  const [name] = existsSync(folder) ? readdirSync(folder) : [];
  return name && join(folder, name);
}

function itemOf(version: AssetVersionDetail, artifactItemId: string | undefined): ArtifactItem {
  const { assetId, versionId, name, mediaKind, totalBytes, contentDigest, metadata = {} } = version;
  const { width, height } = metadata;
  return {
    id: artifactItemId ?? versionId,
    name,
    kind: mediaKind,
    assetRef: { assetId, versionId, shape: 'file' },
    size: totalBytes,
    ...(contentDigest && { contentHash: contentDigest }),
    ...(isLength(width) && { width }),
    ...(isLength(height) && { height }),
  };
}

function isLength(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) > 0;
}
