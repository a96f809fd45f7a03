/*
 * Remembers which asset version an ingest key stands for within a session, together with a hash of
 * the input that bound it. The lookup and the insert check no access themselves; the two functions
 * that take a key from a session verify session and key before using them. An alias binds a
 * further key to a version that already exists, without ingesting anything.
 */
import type { AssetRef } from '../../../shared/contracts/assets.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { preparedStatement } from '../../infrastructure/sqlite/prepared-statement.js';
import type { AssetFabricContext } from './asset-fabric-context.js';
import { assertIngestKey } from './asset-ingest-request.js';
import { canonicalJson, sha256 } from './asset-json.js';
import { assertSession } from './asset-scopes.js';
import { requireVersionAccess } from './asset-version-access.js';

/**
 * The shape is read from the asset, not from the ingest row. The version join also compares the
 * asset id, so a row whose two ids do not belong together yields undefined.
 */
export function findIngest(
  { database }: AssetFabricContext,
  sessionId: string,
  ingestKey: string,
): { inputHash: string; assetRef: AssetRef } | undefined {
  const row = preparedStatement<[string, string], AssetRef & { inputHash: string }>(
    database,
    `SELECT ingest.input_hash AS inputHash, asset.id AS assetId, version.id AS versionId, asset.shape
     FROM asset_fabric_ingests AS ingest
     JOIN asset_fabric_versions AS version ON version.id = ingest.version_id AND version.asset_id = ingest.asset_id
     JOIN asset_fabric_objects AS asset ON asset.id = ingest.asset_id
     WHERE ingest.session_id = ? AND ingest.ingest_key = ?`,
  ).get(sessionId, ingestKey);
  if (!row) return undefined;
  const { inputHash, ...assetRef } = row;
  return { inputHash, assetRef };
}

export function insertIngest(
  { database, now }: AssetFabricContext,
  ingest: { sessionId: string; ingestKey: string; inputHash: string; assetRef: AssetRef },
): void {
  insertRow(database, 'asset_fabric_ingests', {
    session_id: ingest.sessionId,
    ingest_key: ingest.ingestKey,
    input_hash: ingest.inputHash,
    asset_id: ingest.assetRef.assetId,
    version_id: ingest.assetRef.versionId,
    created_at: now(),
  });
}

export function getIngestedAssetRef(
  context: AssetFabricContext,
  sessionId: string,
  ingestKey: string,
): AssetRef | undefined {
  assertSession(context, sessionId);
  assertIngestKey(ingestKey);
  return findIngest(context, sessionId, ingestKey)?.assetRef;
}

/**
 * Binding a key again to the same version succeeds and writes nothing; a different version is
 * refused.
 */
export function recordIngestAlias(
  context: AssetFabricContext,
  sessionId: string,
  ingestKey: string,
  assetRef: AssetRef,
): AssetRef {
  assertSession(context, sessionId);
  assertIngestKey(ingestKey);
  // The reference comes from the caller, so its asset id and shape are compared with the stored
  // version before a key is bound to it.
  const version = requireVersionAccess(context, sessionId, assetRef.versionId);
  if (version.asset_id !== assetRef.assetId || version.shape !== assetRef.shape) {
    throw new Error('Asset ingest alias does not match the version');
  }
  // The earlier hash is not compared, so a key bound by an ordinary ingest is accepted too if it
  // names the same version.
  const earlier = findIngest(context, sessionId, ingestKey)?.assetRef;
  if (!earlier) {
    // Hashes the key and reference under a label of its own, not an ingest request, so a later
    // ingest with this key counts as different input.
    const inputHash = sha256('ambrel.asset-fabric.ingest-alias.v1', canonicalJson({ ingestKey, assetRef }));
    insertIngest(context, { sessionId, ingestKey, inputHash, assetRef });
  } else if (earlier.versionId !== assetRef.versionId || earlier.assetId !== assetRef.assetId) {
    throw new Error('Asset ingest identity is bound to a different version');
  }
  return assetRef;
}
