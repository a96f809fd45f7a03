import type { AssetCollectInput } from './asset-fabric.js';
import { sha256, shortDigest, sortedJson } from './asset-json.js';

/*
 * The identities that artifact versions bring into the catalog. They follow from what they name, so that recording or
 * restoring it again finds the same asset.
 */

/** The id of the asset for a family of versions that a conversation records. */
export function artifactAssetId(sessionId: string, familyId: string): string {
  return `asset.${shortDigest('ambrel.asset-fabric.artifact-asset.v1', JSON.stringify([sessionId, familyId]))}`;
}

export function artifactVersionId(sessionId: string, itemId: string): string {
  return `version.${shortDigest('ambrel.asset-fabric.artifact-version.v1', JSON.stringify([sessionId, itemId]))}`;
}

/** Stands in for an identity from elsewhere whose owner is gone. */
export function canonicalImportedAssetIdentity(kind: string, sourceIdentity: string): string {
  return `${kind}.${shortDigest(`ambrel.asset-fabric.canonical-import.${kind}.v1`, sourceIdentity)}`;
}

/** Proves that a repeated collection asks for the same. Naming a source twice changes nothing, another order does. */
export function assetCollectInputHash(input: Omit<AssetCollectInput, 'inputHash'>): string {
  const request = { ...input, sourceVersionIds: [...new Set(input.sourceVersionIds)] };
  return sha256('ambrel.asset-fabric.collect-input.v1', sortedJson(request, 'Asset collect input must be JSON'));
}
