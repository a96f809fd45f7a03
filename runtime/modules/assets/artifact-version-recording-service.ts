import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import type { ArtifactAssetIngestService } from './artifact-asset-ingest-service.js';
import { artifactItemSnapshot } from './artifact-item-snapshot.js';
import type { ArtifactVersionMetadata, ArtifactVersionRecording } from './artifact-version.js';
import type { ArtifactVersionWriteRepository } from './artifact-version-repositories.js';

/** What recording asks of a verification. */
export interface VerificationOutcome {
  sessionId: string;
  itemId: string;
  contentHash: string;
  status: string;
  errorCode?: string;
  deterministicEvidence?: unknown;
}

/** Items carry the ids of their first parents only; the lineage has them all. */
const maxParentItemIds = 20;

interface RecordingDeps {
  versionWrites: ArtifactVersionWriteRepository;
  artifactVerifications: { get(id: string): VerificationOutcome | undefined };
  assetIngest: Pick<ArtifactAssetIngestService, 'ingestArtifactVersion'>;
  assetFabric: Pick<AssetFabricGateway, 'recordArtifactVerificationGate'>;
  now: () => string;
}

/**
 * Records each item that reaches a card, once and for ever, as a version. Joins the caller's transaction, so that a
 * version never outlives a canvas change that failed.
 */
export class ArtifactVersionRecordingService {
  readonly #deps: RecordingDeps;

  constructor(deps: RecordingDeps) {
    this.#deps = deps;
  }

  /** Gives the item with its version, family, parents and place in the catalog of assets. */
  record({ sessionId, vevaviNodeId, item, isFileSeen, metadata }: ArtifactVersionRecording): ArtifactItem {
    const { versionWrites, assetIngest, assetFabric, now } = this.#deps;
    if (versionWrites.exists(item.id)) throw new Error(`Artifact version already exists: ${item.id}`);
    const parentItemIds = [...new Set(metadata.parentItemIds)];
    const { familyId, version } = this.#placeInFamily(sessionId, item, { ...metadata, parentItemIds });
    const verificationStatus = this.#verificationStatus(sessionId, item, metadata.verificationId);
    const versioned: ArtifactItem = {
      ...item,
      version,
      versionFamilyId: familyId,
      parentItemIds: parentItemIds.slice(0, maxParentItemIds),
      parentItemCount: parentItemIds.length,
      ...(verificationStatus && { verificationStatus }),
    };
    // Before the new version is read from there: the two may have the same content. A copy leaves the file to its parent.
    const isNewState = metadata.relation !== 'informed_by';
    if (item.localPath && isNewState) versionWrites.giveUpFile(parentItemIds, item.localPath);
    const { provider, verificationId, description } = metadata;
    const ingested = { provider, verificationId, description };
    const ingest = { sessionId, familyId, version, item: versioned, isFileSeen, metadata: ingested };
    const assetRef = assetIngest.ingestArtifactVersion(ingest);
    if (verificationId && verificationStatus === 'verified') {
      const source = { sourceVerificationId: verificationId };
      assetFabric.recordArtifactVerificationGate(sessionId, assetRef.versionId, source);
    }
    const recorded = { ...versioned, assetRef };
    versionWrites.insert({
      ...metadata,
      parentItemIds,
      itemId: item.id,
      sessionId,
      familyId,
      version,
      vevaviNodeId,
      contentHash: item.contentHash,
      itemJson: artifactItemSnapshot(recorded),
      createdAt: now(),
    });
    return recorded;
  }

  /** A version with several parents, or none that it continues, begins a family under its own id. */
  #placeInFamily(
    sessionId: string,
    item: ArtifactItem,
    { parentItemIds, inheritSingleParentVersion }: ArtifactVersionMetadata & { parentItemIds: readonly string[] },
  ): { familyId: string; version: number } {
    const { versionWrites } = this.#deps;
    const parents = versionWrites.findParentsInSessionVevavi(sessionId, parentItemIds);
    if (parents.length !== parentItemIds.length) {
      throw new Error('Artifact source version does not exist or does not belong to the current Session');
    }
    const [parent] = parents;
    if (!parent || parents.length > 1 || !inheritSingleParentVersion) return { familyId: item.id, version: 1 };
    return { familyId: parent.familyId, version: versionWrites.nextFamilyVersion(sessionId, parent.familyId) };
  }

  #verificationStatus(
    sessionId: string,
    item: ArtifactItem,
    verificationId: string | undefined,
  ): ArtifactItem['verificationStatus'] {
    if (verificationId === undefined) return undefined;
    const outcome = this.#deps.artifactVerifications.get(verificationId);
    const isForItem =
      outcome?.sessionId === sessionId && outcome.itemId === item.id && outcome.contentHash === item.contentHash;
    if (!isForItem || !isDeliverable(outcome)) {
      throw new Error(`Artifact ${item.id} Verification Receipt does not match the delivered version`);
    }
    return outcome.status === 'passed' ? 'verified' : 'unverified';
  }
}

/** Passed, or sound as a file while nobody could say whether it shows what was asked for. */
function isDeliverable({ status, errorCode, deterministicEvidence }: VerificationOutcome): boolean {
  if (status === 'passed') return true;
  const isSettled = status === 'failed' || status === 'needs_review';
  return isSettled && deterministicEvidence != null && !!errorCode && errorCode !== 'deterministic_failed';
}
