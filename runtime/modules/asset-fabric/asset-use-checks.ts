/*
 * Decides whether a session may use an asset version, and throws at the first condition that
 * fails. Each check reads the version through getVersion, then looks at its shape, its integrity
 * status and whether a replica is available. The strictest check also demands a gate under an
 * accepted policy. The other two return the newest gate, or an id derived from the version when
 * there is none.
 */
import { isSha256 } from '../../../shared/values/is-sha256.js';
import type { AssetUseCheck, AssetVersionDetail, ProjectableAssetCheck } from './asset-fabric.js';
import type { AssetFabricContext } from './asset-fabric-context.js';
import { stableId } from './asset-json.js';
import { hasAvailableReplica } from './asset-replicas.js';
import { getVersion } from './asset-search.js';
import { gatesOf } from './asset-version-gates.js';

/* May this version be used? Three answers, from the strictest. Who acts on one asks again in the same transaction. */

export function requireVerifiedVersionForUse(
  context: AssetFabricContext,
  sessionId: string,
  versionId: string,
): AssetUseCheck {
  const detail = getVersion(context, sessionId, versionId);
  if (detail.shape !== 'file') throw new Error('Compound Asset does not have an aggregate verification gate');
  if (detail.integrityStatus !== 'verified') {
    throw new Error('Asset version has not passed the strong verification gate');
  }
  // Gates come newest first, so this takes the newest strong one, even when a gate of another
  // policy is newer.
  const gate = gatesOf(context, detail).find(({ isStrong }) => isStrong);
  // The status alone is not enough: a version can be 'verified' before any gate was recorded for
  // its present digest.
  if (!gate || !isSha256(detail.contentDigest) || !hasAvailableReplica(context, versionId)) {
    throw new Error('Asset version lacks a strong verification snapshot or usable replica');
  }
  return { detail, gateId: gate.id };
}

export function requireProjectableVersionForUse(
  context: AssetFabricContext,
  sessionId: string,
  versionId: string,
): ProjectableAssetCheck {
  const detail = getVersion(context, sessionId, versionId);
  if (detail.shape !== 'file' || detail.integrityStatus !== 'verified') {
    throw new Error('Asset version has not passed deterministic integrity verification');
  }
  if (!hasAvailableReplica(context, versionId)) throw new Error('Asset version lacks a usable immutable replica');
  return { detail, ...gateOrIntegrity(context, detail) };
}

export function requireMaterialLibraryVersionForProjection(
  context: AssetFabricContext,
  sessionId: string,
  versionId: string,
): ProjectableAssetCheck {
  const detail = getVersion(context, sessionId, versionId);
  // Here 'unverified' passes, unlike in requireProjectableVersionForUse, and verificationStatus in
  // the result tells the caller how far the version was checked.
  if (detail.shape !== 'file' || detail.integrityStatus === 'offline') {
    throw new Error('Asset is not an online single-file version that can be projected');
  }
  if (!hasAvailableReplica(context, versionId)) throw new Error('Asset lacks a usable immutable replica');
  return { detail, ...gateOrIntegrity(context, detail) };
}

/** Receipts store the id and compare it later, so without a gate it follows from the version itself. */
function gateOrIntegrity(
  context: AssetFabricContext,
  detail: AssetVersionDetail,
): Pick<ProjectableAssetCheck, 'gateId' | 'verificationStatus'> {
  // Strength does not matter here: the newest gate counts even when isStrong is false.
  const newest = gatesOf(context, detail)[0];
  return newest
    ? { gateId: newest.id, verificationStatus: 'verified' }
    : {
        gateId: stableId('artifact-integrity-gate', detail.versionId, detail.manifestDigest),
        verificationStatus: 'unverified',
      };
}
