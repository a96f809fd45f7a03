/*
 * Keeps named, ordered folders of assets inside a scope, in one table for folders and one for
 * their members. A member change first checks the list of ids, then works inside `context.write`:
 * it resolves the folder to a scope the session owns, alters the member rows and ends by raising
 * the folder's revision. Replacing and adding also match the ids against the scope's catalog
 * entries before any row is touched. Reading the ordered members makes no access check, so its
 * caller must already have settled that the session may see the folder.
 */
import { randomUUID } from 'node:crypto';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import type { AssetFolder, FolderMembers } from './asset-fabric.js';
import type { AssetFabricContext } from './asset-fabric-context.js';
import { normalizedTitle } from './asset-names.js';
import { ownedScopes, requireScope } from './asset-scopes.js';

/**
 * Caps the list handed over in a single call: 1000 ids pass, 1001 are refused.
 */
const maxMembers = 1_000;

/**
 * Repeating the call is harmless: the name is normalized before the lookup, so two spellings with
 * the same normalized title get the same folder id back.
 */
export function createCatalogFolder(
  context: AssetFabricContext,
  sessionId: string,
  scopeId: string,
  name: string,
): string {
  requireScope(context, sessionId, scopeId, true);
  const title = normalizedTitle(name, 'Asset folder name');
  return context.write(() => {
    const existing = context.database
      .prepare<[string, string], string>('SELECT id FROM asset_fabric_folders WHERE scope_id = ? AND name = ?')
      .pluck()
      .get(scopeId, title);
    // The existing folder is returned as it stands, with its revision and `updated_at` untouched.
    if (existing !== undefined) return existing;
    const [id, now] = [randomUUID(), context.now()];
    insertRow(context.database, 'asset_fabric_folders', {
      id,
      scope_id: scopeId,
      name: title,
      created_at: now,
      updated_at: now,
    });
    return id;
  });
}

/** Replaces the members. Those whose entry was removed from the library may stay. */
export function setFolderMembers(
  context: AssetFabricContext,
  sessionId: string,
  folderId: string,
  assetIds: readonly string[],
): FolderMembers {
  // No minimum is passed, so an empty list is valid here and clears the folder.
  assertMemberList(assetIds);
  return context.write(() => {
    const scopeId = ownedFolderScope(context, sessionId, folderId);
    if (scopeId === undefined) throw new Error('Asset catalog folder does not exist or is inaccessible');
    // Without `live`, entries marked as removed still count, so a caller can reorder a folder
    // without first dropping such members. An id with no entry in this scope still fails.
    assertInCatalog(context, { scopeId, assetIds });
    // Must come before the append: with the old rows gone, the highest place is null and numbering
    // restarts, so `[b, a]` gets places 0 and 1.
    context.database.prepare('DELETE FROM asset_fabric_folder_members WHERE folder_id = ?').run(folderId);
    appendMembers(context, folderId, assetIds);
    return changedFolder(context, folderId, assetIds);
  });
}

export function addFolderMembers(
  context: AssetFabricContext,
  sessionId: string,
  folderId: string,
  assetIds: readonly string[],
): FolderMembers {
  // At least one id is required, since an empty list would raise the revision without changing a
  // member.
  assertMemberList(assetIds, 1);
  return context.write(() => {
    const scopeId = requireEditableFolder(context, sessionId, folderId);
    // Stricter than replacing: an entry marked as removed cannot be newly added.
    assertInCatalog(context, { scopeId, assetIds, live: true });
    // Assets already in the folder keep their place. With `[a, b]` at 0 and 1, adding `[b, c]`
    // inserts just `c`, at 2.
    const present = new Set(folderAssetIds(context, folderId));
    appendMembers(
      context,
      folderId,
      assetIds.filter((assetId) => !present.has(assetId)),
    );
    return changedFolder(context, folderId, assetIds);
  });
}

export function removeFolderMembers(
  context: AssetFabricContext,
  sessionId: string,
  folderId: string,
  assetIds: readonly string[],
): FolderMembers {
  assertMemberList(assetIds, 1);
  return context.write(() => {
    requireEditableFolder(context, sessionId, folderId);
    // `json_each` turns one bound JSON array into rows, so the statement text stays the same for
    // lists of different lengths. Ids that are not in the folder match nothing and raise no error,
    // and the remaining places are not renumbered.
    context.database
      .prepare(
        `DELETE FROM asset_fabric_folder_members
         WHERE folder_id = ? AND asset_id IN (SELECT value FROM json_each(?))`,
      )
      .run(folderId, JSON.stringify(assetIds));
    return changedFolder(context, folderId, assetIds);
  });
}

/**
 * `memberCount` leaves out members whose entry is marked as removed, so it can be lower than the
 * number of ids `folderAssetIds` returns.
 */
export function listFolders(context: AssetFabricContext, sessionId: string, scopeId: string): AssetFolder[] {
  requireScope(context, sessionId, scopeId);
  return context.database
    .prepare<[string], AssetFolder>(`
      SELECT folder.id, folder.scope_id AS scopeId, folder.name, folder.revision, (
        SELECT count(*) FROM asset_fabric_folder_members AS member
        JOIN asset_fabric_catalog_entries AS entry
          ON entry.scope_id = folder.scope_id AND entry.asset_id = member.asset_id
        WHERE member.folder_id = folder.id AND entry.removed_at IS NULL
      ) AS memberCount
      FROM asset_fabric_folders AS folder WHERE folder.scope_id = ? ORDER BY folder.name, folder.id`)
    .all(scopeId);
}

/** The members in the order of the folder. */
export function folderAssetIds({ database }: AssetFabricContext, folderId: string): string[] {
  return database
    .prepare<[string], string>('SELECT asset_id FROM asset_fabric_folder_members WHERE folder_id = ? ORDER BY ordinal')
    .pluck()
    .all(folderId);
}

function assertMemberList(assetIds: readonly string[], least = 0): void {
  const count = assetIds.length;
  // Duplicates have to be caught here: for `[a, a]` the count in `assertInCatalog` would be 2 and
  // match the length.
  if (count < least || count > maxMembers || new Set(assetIds).size !== count) {
    throw new Error('Asset folder members are invalid');
  }
}

function requireEditableFolder(context: AssetFabricContext, sessionId: string, folderId: string): string {
  const scopeId = ownedFolderScope(context, sessionId, folderId);
  if (scopeId === undefined) throw new Error('Asset catalog folder does not exist or is not editable');
  return scopeId;
}

/**
 * Gives undefined both for an absent folder and for one outside the session's owned scopes, so the
 * callers' errors do not tell the two apart.
 */
function ownedFolderScope({ database }: AssetFabricContext, sessionId: string, folderId: string): string | undefined {
  return database
    .prepare<[{ sessionId: string; folderId: string }], string>(
      `SELECT scope_id FROM asset_fabric_folders WHERE id = @folderId AND scope_id IN (${ownedScopes})`,
    )
    .pluck()
    .get({ sessionId, folderId });
}

function assertInCatalog(
  { database }: AssetFabricContext,
  { scopeId, assetIds, live = false }: { scopeId: string; assetIds: readonly string[]; live?: boolean },
): void {
  // Comparing counts is enough because the ids are distinct: three wanted ids with one unknown
  // give 2, not 3. An empty list gives 0 and passes.
  const found = database
    .prepare<[string, string], number>(
      `SELECT count(*) FROM json_each(?) AS wanted
       JOIN asset_fabric_catalog_entries AS entry ON entry.scope_id = ? AND entry.asset_id = wanted.value
       ${live ? 'WHERE entry.removed_at IS NULL' : ''}`,
    )
    .pluck()
    .get(JSON.stringify(assetIds), scopeId);
  if (found !== assetIds.length) throw new Error('Asset does not belong to the target Catalog scope');
}

/** Adds members behind the highest place, since removed ones leave gaps. */
function appendMembers({ database, now }: AssetFabricContext, folderId: string, assetIds: readonly string[]): void {
  // `wanted.key` is the index in the JSON array, which preserves the caller's order. If the folder
  // holds places 0 and 3, `next.ordinal` is 4 and two new members get 4 and 5. An empty list
  // inserts nothing.
  database
    .prepare(`
      INSERT INTO asset_fabric_folder_members (folder_id, asset_id, ordinal, created_at)
      SELECT @folderId, wanted.value, wanted.key + next.ordinal, @now FROM json_each(@assetIds) AS wanted, (
        SELECT coalesce(max(ordinal) + 1, 0) AS ordinal FROM asset_fabric_folder_members WHERE folder_id = @folderId
      ) AS next`)
    .run({ folderId, assetIds: JSON.stringify(assetIds), now: now() });
}

/**
 * Runs last, in the same write as the member rows, so that revision and members change together.
 * The result repeats the ids of the request, which after adding or removing are not the folder's
 * whole content.
 */
function changedFolder(context: AssetFabricContext, folderId: string, assetIds: readonly string[]): FolderMembers {
  context.database
    .prepare('UPDATE asset_fabric_folders SET revision = revision + 1, updated_at = ? WHERE id = ?')
    .run(context.now(), folderId);
  return { folderId, assetIds: [...assetIds] };
}
