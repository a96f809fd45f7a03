import { preparedStatement } from '../../infrastructure/sqlite/prepared-statement.js';
import type { ArrangedCatalogEntry } from './asset-fabric.js';
import type { AssetFabricContext } from './asset-fabric-context.js';
import { fittingTitle } from './asset-names.js';
import { isReadableScope, ownedScopes, requireOwnScope, requireScope } from './asset-scopes.js';
import { requireVersionRef } from './asset-version-access.js';

/*
 * What the user does to the entries of a library. A removed entry only leaves the lists: its folders, versions and files
 * stay, so that it can come back.
 */

export function removeCatalogEntry(
  context: AssetFabricContext,
  sessionId: string,
  scopeId: string,
  assetId: string,
): { scopeId: string; assetId: string; versionId: string } {
  if (!assetId || assetId !== assetId.trim() || assetId.length > 240) throw new Error('Asset identity is invalid');
  requireScope(context, sessionId, scopeId, true);
  const versionId = context.database
    .prepare<[{ scopeId: string; assetId: string; now: string }], string>(
      `UPDATE asset_fabric_catalog_entries SET removed_at = @now, updated_at = @now, revision = revision + 1
       WHERE scope_id = @scopeId AND asset_id = @assetId AND removed_at IS NULL RETURNING pinned_version_id`,
    )
    .pluck()
    .get({ scopeId, assetId, now: context.now() });
  if (versionId === undefined) throw new Error('Material Library item does not exist or is deleted');
  return { scopeId, assetId, versionId };
}

export function restoreCatalogEntry(
  context: AssetFabricContext,
  sessionId: string,
  scopeId: string,
  assetId: string,
): { scopeId: string; assetId: string } {
  requireScope(context, sessionId, scopeId, true);
  const { changes } = context.database
    .prepare(
      `UPDATE asset_fabric_catalog_entries SET removed_at = NULL, updated_at = ?, revision = revision + 1
       WHERE scope_id = ? AND asset_id = ? AND removed_at IS NOT NULL`,
    )
    .run(context.now(), scopeId, assetId);
  if (!changes) throw new Error('Material Library item does not exist or is not deleted');
  return { scopeId, assetId };
}

/** Lists a version as it stood in the library before, which may have been that of another installation. */
export function arrangeCatalogEntry(
  context: AssetFabricContext,
  sessionId: string,
  { title, description, isFavorite = false, removedAt, ...entry }: ArrangedCatalogEntry,
): void {
  requireOwnScope(context, sessionId, entry.scopeId);
  preparedStatement(
    context.database,
    `INSERT INTO asset_fabric_catalog_entries (
       scope_id, asset_id, pinned_version_id, title, description, favorite, removed_at, created_at, updated_at)
     VALUES (@scopeId, @assetId, @versionId, @title, @description, @favorite, @removedAt, @createdAt, @updatedAt)
     ON CONFLICT (scope_id, asset_id) DO UPDATE SET pinned_version_id = excluded.pinned_version_id,
       title = excluded.title, description = excluded.description, favorite = excluded.favorite,
       removed_at = excluded.removed_at, created_at = excluded.created_at, updated_at = excluded.updated_at,
       revision = revision + 1`,
  ).run({
    ...entry,
    title: fittingTitle(title),
    description: description ?? null,
    favorite: isFavorite ? 1 : 0,
    removedAt: removedAt ?? null,
  });
}

/** `updated_at` stays: a favourite is no edit of the asset, and must not move it from under the hand. */
export function setCatalogFavorite(
  context: AssetFabricContext,
  input: { sessionId: string; scopeId: string; assetId: string; favorite: boolean },
): { scopeId: string; assetId: string; favorite: boolean } {
  const { sessionId, scopeId, assetId, favorite } = input;
  requireScope(context, sessionId, scopeId, true);
  const { changes } = context.database
    .prepare(
      `UPDATE asset_fabric_catalog_entries SET favorite = ?, revision = revision + 1
       WHERE scope_id = ? AND asset_id = ? AND removed_at IS NULL`,
    )
    .run(favorite ? 1 : 0, scopeId, assetId);
  if (!changes) throw new Error('Material Library item does not exist or is not editable');
  if (!favorite) {
    // The star is shown wherever the material is listed, and goes everywhere.
    context.database
      .prepare(
        `UPDATE asset_fabric_catalog_entries SET favorite = 0, revision = revision + 1
         WHERE asset_id = @assetId AND favorite = 1 AND scope_id IN (${ownedScopes})`,
      )
      .run({ sessionId, assetId });
  }
  return { scopeId, assetId, favorite };
}

/** Notes the use in every library that the session reads. `updated_at` stays here, too. */
export function markVersionUsed(context: AssetFabricContext, sessionId: string, versionId: string): string {
  const { assetId } = requireVersionRef(context, sessionId, versionId);
  const now = context.now();
  preparedStatement(
    context.database,
    `UPDATE asset_fabric_catalog_entries SET last_used_at = @now, revision = revision + 1
     WHERE asset_id = @assetId AND pinned_version_id = @versionId AND removed_at IS NULL
       AND ${isReadableScope('scope_id')}`,
  ).run({ versionId, assetId, now });
  return now;
}
