import type { AssetRef } from '../../../shared/contracts/assets.js';
import type { MediaKind } from '../../../shared/contracts/foundation.js';
import { preparedStatement } from '../../infrastructure/sqlite/prepared-statement.js';
import type { AssetIntegrity, AssetShape } from './asset-fabric.js';
import type { AssetFabricContext } from './asset-fabric-context.js';
import { assertSession, isReadableScope } from './asset-scopes.js';
import { peerSessions } from './peer-sessions.js';

export interface AssetVersionRow {
  id: string;
  asset_id: string;
  version_number: number;
  name: string;
  media_kind: MediaKind;
  manifest_digest: string;
  content_digest: string | null;
  total_bytes: number;
  item_count: number;
  integrity_status: AssetIntegrity;
  metadata_json: string | null;
  created_at: string;
}

export interface AssetVersionAccessRow extends AssetVersionRow {
  shape: AssetShape;
  tenant_id: string;
  /** The scope through which the session reaches the version. */
  scope_id: string;
}

/** A library that the session reads lists this very version. It may have been removed from the list since. */
const throughCatalog = `
  SELECT min(entry.scope_id) FROM asset_fabric_catalog_entries AS entry
  WHERE entry.asset_id = version.asset_id AND entry.pinned_version_id = version.id
    AND ${isReadableScope('entry.scope_id')}`;

/**
 * A conversation of the same canvas has used the version before. Its card may go on showing it when the library has a later
 * one, and all of them see that card.
 */
const throughReference = `
  SELECT reference.source_scope_id FROM asset_fabric_session_refs AS reference
  WHERE reference.session_id IN (${peerSessions}) AND reference.version_id = version.id
    AND (reference.source_scope_id IS NULL OR ${isReadableScope('reference.source_scope_id')})
  ORDER BY reference.created_at LIMIT 1`;

/** A library lists a set or folder with this version in it, and opened its members when it did. */
const throughContainer = `
  SELECT min(opened.scope_id) FROM asset_fabric_member_access AS opened
  JOIN asset_fabric_version_entries AS member
    ON member.container_version_id = opened.container_version_id AND member.member_version_id = opened.member_version_id
  JOIN asset_fabric_catalog_entries AS entry
    ON entry.scope_id = opened.scope_id AND entry.pinned_version_id = opened.container_version_id
  WHERE opened.member_version_id = version.id AND ${isReadableScope('opened.scope_id')}`;

const versionWithScope = `
  SELECT version.*, asset.shape, asset.tenant_id,
    coalesce((${throughCatalog}), (${throughReference}), (${throughContainer})) AS scope_id
  FROM asset_fabric_versions AS version JOIN asset_fabric_objects AS asset ON asset.id = version.asset_id`;

/** Put together once: it is asked for every file of an import. */
const versionById = `${versionWithScope} WHERE version.id = @versionId`;

/** Whatever uses a version passes here first: nobody is believed for knowing its id. */
export function requireVersionAccess(
  context: AssetFabricContext,
  sessionId: string,
  versionId: string,
): AssetVersionAccessRow {
  assertSession(context, sessionId);
  const version = preparedStatement<[object], AssetVersionRow & { scope_id: string | null }>(
    context.database,
    versionById,
  ).get({ sessionId, versionId });
  if (!version?.scope_id) throw new Error('Asset version does not exist or is inaccessible');
  return version as AssetVersionAccessRow;
}

/** Like `requireVersionAccess`, for who needs nothing of the version that could change. */
export function requireVersionRef(context: AssetFabricContext, sessionId: string, versionId: string): AssetRef {
  return context.whileWriting(versionQuestion(sessionId, versionId), () =>
    assetRefOf(requireVersionAccess(context, sessionId, versionId)),
  );
}

/** Call it when the version has been listed in a library of the session, which may use it then. */
export function noteVersionAccess(context: AssetFabricContext, sessionId: string, assetRef: AssetRef): void {
  context.whileWriting(versionQuestion(sessionId, assetRef.versionId), () => assetRef);
}

const versionQuestion = (sessionId: string, versionId: string) => `version ${versionId} of ${sessionId}`;

/** What says which file a version is. */
export type FileVersionRow = Pick<
  AssetVersionAccessRow,
  'id' | 'asset_id' | 'shape' | 'content_digest' | 'total_bytes'
>;

/** The versions that the session may use, by their ids. */
export function findAccessibleVersions(
  context: AssetFabricContext,
  sessionId: string,
  versionIds: readonly string[],
): Map<string, FileVersionRow> {
  assertSession(context, sessionId);
  const versions = preparedStatement<[object], FileVersionRow>(
    context.database,
    `SELECT id, asset_id, shape, content_digest, total_bytes FROM (${versionWithScope} WHERE version.id IN (SELECT value FROM json_each(@versionIds)))
     WHERE scope_id IS NOT NULL`,
  ).all({ sessionId, versionIds: JSON.stringify(versionIds) });
  return new Map(versions.map((version) => [version.id, version]));
}

export function assetRefOf({ asset_id, id, shape }: FileVersionRow): AssetRef {
  return { assetId: asset_id, versionId: id, shape };
}
