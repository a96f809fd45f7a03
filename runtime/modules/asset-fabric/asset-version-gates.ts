/*
 * Turns a passed verification into a stored gate of an asset version, and reads such gates back.
 * Recording matches the receipt with the version, derives the gate id from both ids, then inserts
 * the row or compares it with the one already there. Reading selects by version and content
 * digest, so a gate for other content does not count. Both sides share isGatePolicy: it is a
 * condition for recording and becomes isStrong when reading. Only recording checks the session's
 * access; gatesOf takes the detail that its caller has already obtained.
 */
import { isSha256 } from '../../../shared/values/is-sha256.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import type { AssetVersionDetail } from './asset-fabric.js';
import type { AssetFabricContext } from './asset-fabric-context.js';
import { canonicalJson, sha256, stableId, storedMetadata } from './asset-json.js';
import { assertSession } from './asset-scopes.js';
import { type AssetVersionAccessRow, requireVersionAccess } from './asset-version-access.js';

/** Policies whose verdict makes a gate, all in version 1. */
const gatePolicies: ReadonlySet<string> = new Set([
  'ambrel.artifact.image-output',
  'ambrel.artifact.html-self-contained',
  'ambrel.artifact.html-browser-rendered',
]);

/**
 * Name and version must both fit: 'ambrel.artifact.image-output' in version 2 gives false.
 */
function isGatePolicy({ policy_id, policy_version }: { policy_id: string; policy_version: number }): boolean {
  return policy_version === 1 && gatePolicies.has(policy_id);
}

interface VerificationRow {
  id: string;
  session_id: string;
  item_id: string;
  item_kind: string;
  content_hash: string;
  policy_id: string;
  policy_version: number;
  requirement_hash: string;
  status: string;
  /**
   * Stored as passed_at of the gate, so gates are ordered by it, and a later change to it makes a
   * repeated recording throw.
   */
  updated_at: string;
}

/** Ties a passed verification to the version with the very content that was verified. */
export function recordArtifactVerificationGate(
  context: AssetFabricContext,
  sessionId: string,
  versionId: string,
  { sourceVerificationId }: { sourceVerificationId: string },
): string {
  assertSession(context, sessionId);
  if (!sourceVerificationId) throw new Error('Asset verification gate identity is invalid');
  // Access, receipt and existing gate are all read within the same write that inserts, so the gate
  // rests on the rows that were just compared.
  return context.write(() => {
    const version = requireVersionAccess(context, sessionId, versionId);
    const verification = findVerification(context, sourceVerificationId);
    // An unknown id, a verification of another session and a mismatch all end in the same message.
    if (!verification || verification.session_id !== sessionId || !isReceiptFor(version, verification)) {
      throw new Error('Asset verification gate requires an exact passed Verification Receipt');
    }
    // Neither digest nor time goes into the id. The same pair of version and verification
    // therefore leads to the same row, where changed evidence shows up as a conflict instead of a
    // second gate.
    const gateId = stableId('gate', versionId, sourceVerificationId);
    recordGate(context, versionId, gateId, verification);
    return gateId;
  });
}

function findVerification({ database }: AssetFabricContext, id: string): VerificationRow | undefined {
  return database.prepare<[string], VerificationRow>('SELECT * FROM artifact_verifications WHERE id = ?').get(id);
}

function isReceiptFor(version: AssetVersionAccessRow, verification: VerificationRow): boolean {
  // The tie is checked from both ends: the receipt names item and content, and the metadata names
  // item and receipt. A version without metadata fails at sourceItemId, because undefined equals
  // no item id, so the line after it can read metadata without a question mark.
  const metadata = storedMetadata(version);
  return (
    version.shape === 'file' &&
    version.integrity_status === 'verified' &&
    verification.status === 'passed' &&
    verification.item_kind === version.media_kind &&
    verification.content_hash === version.content_digest &&
    verification.item_id === metadata?.sourceItemId &&
    verification.id === metadata.verificationId &&
    isGatePolicy(verification) &&
    isSha256(verification.requirement_hash)
  );
}

/** A gate never changes. Recording it again must state the same. */
function recordGate(
  { database }: AssetFabricContext,
  versionId: string,
  gateId: string,
  verification: VerificationRow,
): void {
  // The whole object goes into evidence_digest. Adding, renaming or dropping a field changes the
  // digest, and recording an existing gate again would then throw.
  const evidence = {
    sourceVerificationId: verification.id,
    sourceItemId: verification.item_id,
    contentDigest: verification.content_hash,
    policyId: verification.policy_id,
    policyVersion: verification.policy_version,
    requirementHash: verification.requirement_hash,
    passedAt: verification.updated_at,
  };
  // Serves both the insert and the comparison, so a column added here is also held against rows
  // stored earlier.
  const columns: Record<string, string | number> = {
    gate_type: 'artifact.verification',
    source_verification_id: evidence.sourceVerificationId,
    source_item_id: evidence.sourceItemId,
    content_digest: evidence.contentDigest,
    policy_id: evidence.policyId,
    policy_version: evidence.policyVersion,
    requirement_hash: evidence.requirementHash,
    evidence_digest: sha256('ambrel.asset-fabric.verification-evidence.v1', canonicalJson(evidence)),
    passed_at: evidence.passedAt,
  };
  const existing = database
    .prepare<[string, string], Record<string, unknown>>(
      'SELECT * FROM asset_fabric_version_gates WHERE version_id = ? AND gate_id = ?',
    )
    .get(versionId, gateId);
  if (!existing) {
    insertRow(database, 'asset_fabric_version_gates', { version_id: versionId, gate_id: gateId, ...columns });
  } else if (Object.entries(columns).some(([name, value]) => existing[name] !== value)) {
    throw new Error('Asset verification gate identity is bound to different evidence');
  }
}

export interface VersionGate {
  id: string;
  /** True when the policy of the check is strict enough for what is collected. */
  isStrong: boolean;
}

/** The checks of the version's present content, newest first. */
export function gatesOf(
  { database }: AssetFabricContext,
  { versionId, contentDigest }: AssetVersionDetail,
): VersionGate[] {
  // Equal times are ordered by gate_id, which keeps the first gate the same from call to call. A
  // version without a digest binds NULL, and a comparison with NULL matches no row, so it has no
  // gates.
  return database
    .prepare<[string, string | null], { gate_id: string; policy_id: string; policy_version: number }>(
      `SELECT gate_id, policy_id, policy_version FROM asset_fabric_version_gates
       WHERE version_id = ? AND gate_type = 'artifact.verification' AND content_digest = ?
       ORDER BY passed_at DESC, gate_id`,
    )
    .all(versionId, contentDigest ?? null)
    .map((gate) => ({ id: gate.gate_id, isStrong: isGatePolicy(gate) }));
}
