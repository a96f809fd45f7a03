/*
 * Records that a session has used a version and lists what it has used. Writing goes through
 * requireVersionAccess, and the scope by which the session reached the version is stored beside it
 * as source_scope_id. The listing compares that stored scope with what the session can read now,
 * so a reference can stay in the table and yet be left out.
 */
import type { AssetRef } from '../../../shared/contracts/assets.js';
import type { AssetFabricContext } from './asset-fabric-context.js';
import { normalizedTitle } from './asset-names.js';
import { assertSession, readableScopes } from './asset-scopes.js';
import { assetRefOf, requireVersionAccess } from './asset-version-access.js';

/** Keeps a version readable for the session, and alive when the project that it came from is deleted. */
export function addSessionReference(
  context: AssetFabricContext,
  sessionId: string,
  versionId: string,
  role = 'working',
): AssetRef {
  const version = requireVersionAccess(context, sessionId, versionId);
  // Session, version and role together are the key. A repeated call with the same role keeps the
  // first created_at and source scope, while another role adds a second row.
  context.database
    .prepare(`
      INSERT INTO asset_fabric_session_refs (session_id, version_id, role, source_scope_id, created_at)
      VALUES (?, ?, ?, ?, ?) ON CONFLICT (session_id, version_id, role) DO NOTHING`)
    .run(sessionId, versionId, normalizedTitle(role, 'Asset reference role'), version.scope_id, context.now());
  return assetRefOf(version);
}

export function listSessionReferences(
  context: AssetFabricContext,
  sessionId: string,
): { role: string; assetRef: AssetRef }[] {
  assertSession(context, sessionId);
  // Rows whose source_scope_id is NULL do not appear, since NULL IN (...) is never true in SQL.
  return context.database
    .prepare<[{ sessionId: string }], AssetRef & { role: string }>(
      `SELECT reference.role, version.asset_id AS assetId, version.id AS versionId, asset.shape
       FROM asset_fabric_session_refs AS reference
       JOIN asset_fabric_versions AS version ON version.id = reference.version_id
       JOIN asset_fabric_objects AS asset ON asset.id = version.asset_id
       WHERE reference.session_id = @sessionId AND reference.source_scope_id IN (${readableScopes})
       ORDER BY reference.created_at, version.id`,
    )
    .all({ sessionId })
    .map(({ role, ...assetRef }) => ({ role, assetRef }));
}
