/*
 * Puts library versions on a canvas as cards, or answers with the card that shows a version
 * already. Work goes in two stages: first, files are resolved and copied ahead, which is
 * asynchronous; then `place` and `addCards` change the records synchronously within a unit of
 * work. `projectVersion` and `projectVersions` run both stages, while a caller with a larger
 * change of its own wraps it in `withFilesToPlace` or `withFilesAtHand` and calls `place` or
 * `addCards` inside. Whether a version may be used is checked in both stages, since time passes
 * between them.
 */
import { stateOfPicture } from '../../../platform/picture-state.js';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import { isSha256 } from '../../../shared/values/is-sha256.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import type { AssetLabel } from '../../project-folder/asset-file-guards.js';
import { withCopiesAhead } from '../../project-folder/copies-ahead.js';
import { resolveProjectPath } from '../../project-folder/project-paths.js';
import type { AssetFabricGateway, ProjectableAssetCheck } from '../asset-fabric/asset-fabric.js';
import type { VevaviNodeCreationService } from '../vevavi/application/vevavi-node-creation-service.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import type { ProjectArtifactDeliveryService } from './project-artifact-delivery-service.js';
import { findKnownReplica, resolveInspectableReplica } from './resolve-inspectable-replica.js';

/** The part of `VevaviProvenanceService` that is needed here; its module is built upon this one. */
interface MaterialProvenance {
  sourceVersionIdsForProjectedAsset(sessionId: string, versionId: string, metadata?: Record<string, unknown>): string[];
  findVevaviNodesForAssetVersions(vevaviId: string, versionIds: readonly string[]): string[];
}

export interface MaterialProjectionDependencies {
  assetFabric: Pick<
    AssetFabricGateway,
    | 'requireMaterialLibraryVersionForProjection'
    | 'markVersionUsed'
    | 'addSessionReference'
    | 'getVersion'
    | 'listAvailableReplicas'
  >;
  safeAssetLabel: AssetLabel;
  createId: () => string;
  unitOfWork: UnitOfWork;
  documents: Pick<VevaviDocumentRepository, 'listActiveDocumentNodes'>;
  creations: Pick<VevaviNodeCreationService, 'addMaterials'>;
  provenance: MaterialProvenance;
  projectFiles: Pick<ProjectArtifactDeliveryService, 'projectFileForVersion' | 'countAsDelivered'>;
  host: Pick<VevaviHost, 'getVevaviId' | 'getProjectWorkspace'>;
}

export interface MaterialProjectionResult {
  /** False when a card showed the version already. */
  created: boolean;
  nodeId: string;
  versionId: string;
  /**
   * This and the status are set for a new card only; a card that was there already is reported by
   * its node id.
   */
  itemId?: string;
  verificationStatus?: ProjectableAssetCheck['verificationStatus'];
}

/** A card for a version. */
export interface MaterialPlacement {
  versionId: string;
  position?: Point;
  isByUser?: boolean;
  /** The ids of the card and of its item are new ones unless given. */
  nodeId?: string;
  itemId?: string;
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

  async projectVersion(sessionId: string, versionId: string, position?: Point): Promise<MaterialProjectionResult> {
    // One placement gives one result, because `place` maps its answers over the placements.
    const [projection] = await this.#project(sessionId, [{ versionId, isByUser: true, position }]);
    return projection!;
  }

  /** All of them in one change of the canvas, or none. Without a position they cover nothing. */
  async projectVersions(
    sessionId: string,
    versionIds: readonly string[],
    position?: Point,
  ): Promise<MaterialProjectionResult[]> {
    // An empty list, more than 40 versions or a repeated version is refused before any file is
    // touched. `place` finds its answers by version id, so a repeated one could not have two of
    // them.
    const isValid = versionIds.length > 0 && versionIds.length <= mostAtOnce;
    if (!isValid || new Set(versionIds).size !== versionIds.length) {
      throw new Error('Asset library bulk projection versions are invalid');
    }
    const placements = versionIds.map((versionId, index) => {
      // Dropped at (100, 100), the first card stays there, the second goes to (128, 128) and the
      // third to (156, 156). Without a position neither the point nor `isByUser` is passed on.
      const shift = index * cascade;
      return {
        versionId,
        ...(position && { isByUser: true, position: { x: position.x + shift, y: position.y + shift } }),
      };
    });
    return this.#project(sessionId, placements);
  }

  #project(sessionId: string, placements: readonly MaterialPlacement[]): Promise<MaterialProjectionResult[]> {
    const versionIds = placements.map(({ versionId }) => versionId);
    return this.withFilesToPlace(sessionId, versionIds, () => this.place(sessionId, placements));
  }

  /** Lets `work` call `place` within a larger change. */
  withFilesToPlace<T>(sessionId: string, versionIds: readonly string[], work: () => T): Promise<T> {
    // An unusable version throws here, before time is spent on copying files for the others.
    for (const versionId of versionIds) this.#requireUsable(sessionId, versionId);
    // Versions with a card need no file, as `place` only marks them used.
    const missing = versionIds.filter((versionId) => !this.#findCard(sessionId, versionId));
    return this.withFilesAtHand(sessionId, missing, work);
  }

  /** Reads and copies the files that `addCards` needs before, large as they may be. */
  async withFilesAtHand<T>(sessionId: string, versionIds: readonly string[], work: () => T): Promise<T> {
    const { assetFabric, projectFiles, host } = this.#deps;
    const { folder } = host.getProjectWorkspace(sessionId);
    // Without a project folder there is nowhere to copy to, and the work runs at once.
    if (!folder) return work();
    const files: string[] = [];
    for (const versionId of versionIds) {
      // Looked up before the replica, because it decides whether a failure there can be borne.
      const present = projectFiles.projectFileForVersion(sessionId, versionId);
      const detail = assetFabric.getVersion(sessionId, versionId);
      if (detail.shape !== 'file') continue;
      // Another program may have written something as long into the file in the project.
      const replica = await resolveInspectableReplica(assetFabric, sessionId, detail).catch((error) => {
        // With a file in the project the error is dropped and `replica` is undefined; without one
        // the whole call fails before `work` has begun.
        if (!present) throw error;
      });
      // The replica goes first and the project's own file is the fallback. `present` is set
      // whenever the fallback is reached, as the error was thrown on otherwise.
      files.push(replica?.localPath ?? resolveProjectPath(folder.path, present!.projectRelativePath));
    }
    return withCopiesAhead({ files, projectRoot: folder.path }, work);
  }

  /** A version that a card shows already stays where it is. */
  place(sessionId: string, placements: readonly MaterialPlacement[]): MaterialProjectionResult[] {
    const { assetFabric, unitOfWork } = this.#deps;
    return unitOfWork.run(() => {
      const shown = new Map<string, MaterialProjectionResult>();
      // Cards are searched for again here, since one may have been added while the files were
      // being copied. A card that has gone in the meantime is made anew.
      for (const { versionId } of placements) {
        this.#requireUsable(sessionId, versionId);
        const card = this.#findCard(sessionId, versionId);
        if (!card) continue;
        assetFabric.markVersionUsed(sessionId, versionId);
        shown.set(versionId, { created: false, nodeId: card.id, versionId });
      }
      const added = this.addCards(
        sessionId,
        placements.filter(({ versionId }) => !shown.has(versionId)),
      );
      const projections = new Map([
        ...shown,
        ...added.map((projection) => [projection.versionId, projection] as const),
      ]);
      // The answers follow the order of the placements, with present and new cards mixed as they
      // were asked for.
      return placements.map(({ versionId }) => projections.get(versionId)!);
    });
  }

  /** Adds the cards in one change of the canvas, whatever its other cards show. */
  addCards(sessionId: string, placements: readonly MaterialPlacement[]): MaterialProjectionResult[] {
    // Comes before the unit of work, so that `place` may pass an empty list when all versions are
    // shown already.
    if (placements.length === 0) return [];
    const { assetFabric, unitOfWork, creations, createId, projectFiles } = this.#deps;
    return unitOfWork.run(() => {
      // Everything a card needs is gathered before the first record is written. An id is created
      // only where the placement gives none.
      const cards = placements.map(({ versionId, position, isByUser, nodeId = createId(), itemId = createId() }) => {
        const { detail, verificationStatus } = this.#requireUsable(sessionId, versionId);
        const item = this.#itemOf(itemId, detail, verificationStatus);
        // Read before the cards are added and kept with the card, so that the count below goes by
        // the state before this change.
        const isInProject = projectFiles.projectFileForVersion(sessionId, versionId) !== undefined;
        item.localPath = findKnownReplica(assetFabric, sessionId, detail);
        // The state of a picture is taken from its file, so it is left out when no replica is
        // known.
        if (item.localPath) Object.assign(item, stateOfPicture(item.kind, item.localPath));
        const sourceNodeIds = this.#sourcesOf(sessionId, detail);
        return { versionId, nodeId, item, sourceNodeIds, position, isByUser, isInProject };
      });
      for (const { versionId } of cards) {
        assetFabric.markVersionUsed(sessionId, versionId);
        assetFabric.addSessionReference(sessionId, versionId, 'library_projection');
      }
      creations.addMaterials(sessionId, cards);
      for (const { versionId, isInProject } of cards) {
        // A version that had a file in the project already is not counted a second time.
        if (!isInProject) projectFiles.countAsDelivered(sessionId, versionId);
      }
      return cards.map(({ versionId, nodeId, item: { id: itemId, verificationStatus } }) => {
        return { created: true, nodeId, itemId, versionId, verificationStatus };
      });
    });
  }

  #requireUsable(sessionId: string, versionId: string): ProjectableAssetCheck {
    return this.#deps.assetFabric.requireMaterialLibraryVersionForProjection(sessionId, versionId);
  }

  /** A card in the trash does not count: whoever places a material wants to see it. */
  #findCard(sessionId: string, versionId: string): VevaviDocumentNode | undefined {
    return this.#activeNodes(sessionId).find(({ data }) =>
      data.items?.some(({ assetRef }) => assetRef?.versionId === versionId),
    );
  }

  /**
   * Gives the active nodes that show the versions this one was made from. Nodes that provenance
   * still knows but that are no longer active are dropped, so a new card is not tied to one that
   * cannot be seen.
   */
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
    id: string,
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
    // A digest that is no SHA-256 is left out rather than passed on as `contentHash`. The local
    // path is missing here, and `addCards` fills it in.
    return {
      id,
      name: this.#deps.safeAssetLabel(name),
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

/**
 * The metadata is untyped, so a length counts only as a whole number: 640 gives { width: 640 },
 * while 640.5, '640' or a missing value gives an empty object and the spread adds no key.
 */
function side(name: 'width' | 'height', length: unknown): { width?: number; height?: number } {
  return Number.isSafeInteger(length) ? { [name]: length as number } : {};
}
