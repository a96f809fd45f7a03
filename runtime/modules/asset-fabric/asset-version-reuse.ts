/*
 * Finds files that a library lists already by their content digest, and amends what is stored
 * about them. When a file is imported, ArtifactAssetIngestService calls the owned lookup first; on
 * a match it adds the new name and merges the metadata instead of ingesting again. Both lookups
 * want the version to be the one its entry has pinned, so an older version with the same content
 * is not found.
 */
import type { AssetRef } from '../../../shared/contracts/assets.js';
import { preparedStatement } from '../../infrastructure/sqlite/prepared-statement.js';
import type { AssetFabricGateway } from './asset-fabric.js';
import type { AssetFabricContext } from './asset-fabric-context.js';
import { assertContentDigest } from './asset-ingest-request.js';
import { canonicalJson, storedMetadata } from './asset-json.js';
import { assertPublicMetadata } from './asset-metadata.js';
import { readableScopes, requireOwnScope } from './asset-scopes.js';
import { requireVersionAccess } from './asset-version-access.js';

export function findOwnedFileVersionByDigest(
  context: AssetFabricContext,
  file: Parameters<AssetFabricGateway['findOwnedFileVersionByDigest']>[0],
): (AssetRef & { isRemoved?: true }) | undefined {
  // As a number, orRemoved is the upper bound for isRemoved: 0 admits only listed entries, 1
  // admits removed ones too. Listed entries still sort first, so a removed one is returned only
  // when no listed one fits.
  const { sessionId, scopeId, contentDigest, kind, totalBytes, orRemoved = false } = file;
  // The query filters by scopeId and knows nothing of the session, so this call is what ties the
  // two together.
  requireOwnScope(context, sessionId, scopeId);
  assertContentDigest(contentDigest);
  // From the few versions with this content to their entries: a library may have thousands.
  const found = preparedStatement<[string, string, string, number, number], AssetRef & { isRemoved: number }>(
    context.database,
    `SELECT asset.id AS assetId, version.id AS versionId, asset.shape, entry.removed_at IS NOT NULL AS isRemoved
     FROM asset_fabric_versions AS version
     CROSS JOIN asset_fabric_catalog_entries AS entry ON entry.scope_id = ? AND entry.asset_id = version.asset_id
     CROSS JOIN asset_fabric_objects AS asset ON asset.id = version.asset_id
     WHERE version.content_digest = ? AND version.media_kind = ? AND version.total_bytes = ?
       AND entry.pinned_version_id = version.id AND isRemoved <= ? AND asset.shape = 'file'
     ORDER BY isRemoved, entry.updated_at DESC LIMIT 1`,
  ).get(scopeId, contentDigest, kind, totalBytes, Number(orRemoved));
  if (!found) return undefined;
  // SQLite returns 0 or 1. Spreading 0 adds no property, so the flag is either true or absent, as
  // the return type says.
  const { isRemoved, ...assetRef } = found;
  return { ...assetRef, ...(isRemoved && { isRemoved: true }) };
}

/** Finds a file in any library that the session reads. */
export function findFileVersionByDigest(
  { database }: AssetFabricContext,
  sessionId: string,
  contentDigest: string,
): AssetRef | undefined {
  // No order is given, so with several matches a caller cannot rely on which one comes back.
  return database
    .prepare<[{ sessionId: string; contentDigest: string }], AssetRef>(
      `SELECT asset.id AS assetId, version.id AS versionId, asset.shape
       FROM asset_fabric_versions AS version
       JOIN asset_fabric_objects AS asset ON asset.id = version.asset_id AND asset.shape = 'file'
       JOIN asset_fabric_catalog_entries AS entry ON entry.pinned_version_id = version.id
       WHERE content_digest = @contentDigest AND entry.scope_id IN (${readableScopes}) LIMIT 1`,
    )
    .get({ sessionId, contentDigest });
}

/** Lets searches find an asset by another name, too. Its title stays. */
export function addSearchedName(
  { database }: AssetFabricContext,
  scopeId: string,
  assetId: string,
  name: string,
): void {
  // The path '$[#]' appends to the array: ["cat"] with the name "dog" becomes ["cat","dog"]. A
  // name that equals the title or is already a tag changes no row.
  preparedStatement(
    database,
    `UPDATE asset_fabric_catalog_entries SET tags_json = json_insert(${soundTags}, '$[#]', @name)
     WHERE scope_id = @scopeId AND asset_id = @assetId AND title <> @name
       AND NOT EXISTS (SELECT 1 FROM json_each(${soundTags}) WHERE value = @name)`,
  ).run({ scopeId, assetId, name });
}

/**
 * Tags that are NULL or not valid JSON count as an empty list, so the JSON functions do not fail
 * on them, and the next added name replaces them.
 */
const soundTags = `iif(json_valid(tags_json), tags_json, '[]')`;

export function mergeVersionMetadata(
  context: AssetFabricContext,
  sessionId: string,
  versionId: string,
  metadata: Record<string, unknown>,
): Record<string, unknown> {
  const version = requireVersionAccess(context, sessionId, versionId);
  assertPublicMetadata(metadata);
  // New values win and other stored keys stay: {a: 1, b: 2} with {b: 3} gives {a: 1, b: 3}. Nested
  // objects are replaced whole, not merged.
  const merged = canonicalJson({ ...storedMetadata(version), ...metadata });
  context.database.prepare('UPDATE asset_fabric_versions SET metadata_json = ? WHERE id = ?').run(merged, versionId);
  return JSON.parse(merged) as Record<string, unknown>;
}
