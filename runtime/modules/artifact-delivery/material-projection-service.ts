import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import type { AssetLabel } from '../../project-folder/asset-file-guards.js';
import { withCopiesAhead } from '../../project-folder/copies-ahead.js';
import { resolveProjectPath } from '../../project-folder/project-paths.js';
import type { AssetFabricGateway, ProjectableAssetCheck } from '../asset-fabric/asset-fabric.js';
import { isSha256 } from '../asset-fabric/asset-json.js';
import type { VevaviNodeCreationService } from '../vevavi/application/vevavi-node-creation-service.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import type { ProjectArtifactDeliveryService } from './project-artifact-delivery-service.js';

/** ← VevaviProvenanceService */
interface MaterialProvenance {
  sourceVersionIdsForProjectedAsset(sessionId: string, versionId: string, metadata?: Record<string, unknown>): string[];
  findVevaviNodesForAssetVersions(vevaviId: string, versionIds: readonly string[]): string[];
}

export interface MaterialProjectionDependencies {
  assetFabric: Pick<
    AssetFabricGateway,
    'requireMaterialLibraryVersionForProjection' | 'markVersionUsed' | 'addSessionReference'
  >;
  assetLabel: AssetLabel;
  createId: () => string;
  unitOfWork: UnitOfWork;
  documents: Pick<VevaviDocumentRepository, 'listActiveDocumentNodes'>;
  creations: Pick<VevaviNodeCreationService, 'addMaterial'>;
  provenance: MaterialProvenance;
  projectFiles: Pick<ProjectArtifactDeliveryService, 'ensureProjectFileForVersion'>;
  host: Pick<VevaviHost, 'getVevaviId' | 'getProjectWorkspace'>;
}

export interface MaterialProjection {
  /** False when a card showed the version already. */
  created: boolean;
  nodeId: string;
  versionId: string;
  itemId?: string;
  verificationStatus?: ProjectableAssetCheck['verificationStatus'];
}

const mostAtOnce = 40;
/** Several that are dropped in one place lie a little below one another, like sheets of paper. */
const cascade = 28;

/** Puts versions of the library on a canvas. */
export class MaterialProjectionService {
  readonly #deps: MaterialProjectionDependencies;

  constructor(deps: MaterialProjectionDependencies) {
    this.#deps = deps;
  }

  projectVersion(sessionId: string, versionId: string, position?: Point): Promise<MaterialProjection> {
    return this.withFileAtHand(sessionId, versionId, () => this.place(sessionId, versionId, position));
  }

  /** One after the other: where one fails, those before it stay. */
  async projectVersions(
    sessionId: string,
    versionIds: readonly string[],
    position?: Point,
  ): Promise<MaterialProjection[]> {
    const isValid = versionIds.length > 0 && versionIds.length <= mostAtOnce;
    if (!isValid || new Set(versionIds).size !== versionIds.length) {
      throw new Error('Asset library bulk projection versions are invalid');
    }
    const projections: MaterialProjection[] = [];
    for (const [index, versionId] of versionIds.entries()) {
      const shift = index * cascade;
      const place = position && { x: position.x + shift, y: position.y + shift };
      projections.push(await this.projectVersion(sessionId, versionId, place));
    }
    return projections;
  }

  /** For whoever calls `place` within a larger change: the file lies in the project folder before, large as it may be. */
  async withFileAtHand<T>(sessionId: string, versionId: string, work: () => T): Promise<T> {
    const { assetFabric, projectFiles, host } = this.#deps;
    assetFabric.requireMaterialLibraryVersionForProjection(sessionId, versionId);
    if (this.#findCard(sessionId, versionId)) return work();
    const file = await projectFiles.ensureProjectFileForVersion(sessionId, versionId);
    const { folder } = host.getProjectWorkspace(sessionId);
    if (!file || !folder) return work();
    const files = [resolveProjectPath(folder.path, file.projectRelativePath)];
    // One for the card and one that is kept as its first version.
    return withCopiesAhead({ files, projectRoot: folder.path, copiesOfEach: 2 }, work);
  }

  /** One change of the canvas, or the card that shows the version already. */
  place(sessionId: string, versionId: string, position?: Point): MaterialProjection {
    const { assetFabric, unitOfWork, creations } = this.#deps;
    const { detail, verificationStatus } = assetFabric.requireMaterialLibraryVersionForProjection(sessionId, versionId);
    const shown = this.#findCard(sessionId, versionId);
    if (shown) {
      assetFabric.markVersionUsed(sessionId, versionId);
      return { created: false, nodeId: shown.id, versionId };
    }
    const item = this.#itemOf(detail, verificationStatus);
    const sourceNodeIds = this.#sourcesOf(sessionId, detail);
    const nodeId = unitOfWork.run(() => {
      assetFabric.markVersionUsed(sessionId, versionId);
      assetFabric.addSessionReference(sessionId, versionId, 'library_projection');
      return creations.addMaterial({ sessionId, item, sourceNodeIds, position });
    });
    return { created: true, nodeId, itemId: item.id, versionId, verificationStatus };
  }

  /** A card in the trash does not count: whoever places a material wants to see it. */
  #findCard(sessionId: string, versionId: string): VevaviDocumentNode | undefined {
    return this.#activeNodes(sessionId).find(({ data }) =>
      data.items?.some(({ assetRef }) => assetRef?.versionId === versionId),
    );
  }

  #sourcesOf(sessionId: string, { versionId, metadata }: ProjectableAssetCheck['detail']): string[] {
    const { provenance, host } = this.#deps;
    const sources = provenance.sourceVersionIdsForProjectedAsset(sessionId, versionId, metadata);
    if (sources.length === 0) return [];
    const active = new Set(this.#activeNodes(sessionId).map(({ id }) => id));
    const nodeIds = provenance.findVevaviNodesForAssetVersions(host.getVevaviId(sessionId), sources);
    return nodeIds.filter((id) => active.has(id));
  }

  #activeNodes(sessionId: string): VevaviDocumentNode[] {
    const { documents, host } = this.#deps;
    return documents.listActiveDocumentNodes(host.getVevaviId(sessionId));
  }

  #itemOf(
    {
      assetId,
      versionId,
      shape,
      name,
      mediaKind,
      totalBytes,
      contentDigest,
      metadata,
    }: ProjectableAssetCheck['detail'],
    verificationStatus: ProjectableAssetCheck['verificationStatus'],
  ): ArtifactItem {
    const { createId, assetLabel } = this.#deps;
    return {
      id: createId(),
      name: assetLabel(name),
      kind: mediaKind,
      assetRef: { assetId, versionId, shape },
      size: totalBytes,
      ...(isSha256(contentDigest) && { contentHash: contentDigest }),
      downloadable: true,
      verificationStatus,
      ...side('width', metadata?.width),
      ...side('height', metadata?.height),
    };
  }
}

function side(name: 'width' | 'height', length: unknown): { width?: number; height?: number } {
  return Number.isSafeInteger(length) ? { [name]: length as number } : {};
}
