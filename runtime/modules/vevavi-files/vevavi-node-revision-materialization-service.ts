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
  assetFabric: Pick<AssetFabricGateway, 'getVersion' | 'listAvailableReplicas'>;
}

/** Finds again what a card once held. */
export class VevaviNodeRevisionMaterializationService {
  readonly #deps: VevaviNodeRevisionMaterializationDependencies;

  constructor(deps: VevaviNodeRevisionMaterializationDependencies) {
    this.#deps = deps;
  }

  /**
   * A file with the content of the revision, and its hash: whichever copy still holds that. Fails when the content is lost
   * or no longer the same.
   */
  contentOf(
    sessionId: string,
    workspace: VevaviWorkspace,
    revision: NodeRevision,
  ): { source: string; contentHash: string } {
    let failure: unknown;
    for (const source of this.#places(sessionId, workspace, revision)) {
      try {
        if (!existsSync(source)) throw new Error('Revision content file is unavailable');
        const { contentHash } = fileContentIdentity(source);
        if (!revision.contentHash || revision.contentHash === contentHash) return { source, contentHash };
        throw new Error('Revision content integrity validation failed');
      } catch (error) {
        failure ??= error;
      }
    }
    throw failure ?? new Error('The immutable Asset for this Revision is unavailable');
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

  /** The best one first. Whoever finds what they look for does not ask the library. */
  *#places(
    sessionId: string,
    { projectRoot, vevaviRoot }: VevaviWorkspace,
    revision: NodeRevision,
  ): Generator<string, void> {
    const { availability, locator, artifactItemId } = revision;
    if (availability === 'metadata_only' || !locator) {
      throw new Error('This Revision retains metadata only and cannot restore content');
    }
    if (availability === 'managed') yield resolveProjectPath(projectRoot, locator);
    if (availability === 'workspace') yield resolveVevaviPath(vevaviRoot, locator);
    yield* findCopies(projectRoot, revision);
    const { assetFabric, versionReads } = this.#deps;
    const ofItem = artifactItemId ? versionReads.get(artifactItemId)?.item?.assetRef?.versionId : undefined;
    const versionId = availability === 'asset' ? locator : ofItem;
    if (!versionId || !this.#findVersion(sessionId, versionId)) return;
    for (const { runtimeLocator } of assetFabric.listAvailableReplicas(sessionId, versionId)) yield runtimeLocator;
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

/** The card's own copies, which are there whatever has become of the library, and what others have left beside them. */
function findCopies(projectRoot: string, { id: revisionId, nodeId }: NodeRevision): string[] {
  const folder = dirname(managedRevisionPath({ projectRoot, nodeId, revisionId, fileName: '' }));
  return existsSync(folder) ? readdirSync(folder).map((name) => join(folder, name)) : [];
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
