/*
 * Finds catalog entries and turns their rows into the summaries that libraries show. A search
 * works in two steps: one query filters and orders and yields only row ids, then each entry of the
 * page is read in full with its folders, star and other libraries. Access is decided in the first
 * step, since the second reads any row id it is given. The SQL is put together from the constants
 * at the top, which rely on the aliases entry, asset and version. Single versions take a path of
 * their own, without a catalog entry.
 */
import { holdsWords } from '../../../shared/values/find-words.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import type { AssetMember, AssetSearchOptions, AssetSummary, AssetVersionDetail } from './asset-fabric.js';
import type { AssetFabricContext } from './asset-fabric-context.js';
import { storedMetadata } from './asset-json.js';
import { assertSession, isReadableScope, ownedScopes, readableScopes, requireScope } from './asset-scopes.js';
import { checkedSearch } from './asset-search-options.js';
import { type AssetVersionRow, requireVersionAccess } from './asset-version-access.js';

/** A version as a library lists it. */
export interface AssetSummaryRow extends AssetVersionRow {
  shape: AssetSummary['shape'];
  scope_id: string;
  title: string;
  updated_at: string;
  /**
   * Null as long as the entry has not been used.
   */
  last_used_at: string | null;
  /**
   * SQLite has no booleans: 1 if any readable library has a star on the asset, otherwise 0.
   */
  favorite: number;
  folder_ids_json: string;
  other_scope_ids_json: string;
}

/**
 * The pinned version decides what is listed, filtered and sorted, even if the asset has others. An
 * entry without its asset or version drops out of the joins.
 */
const entriesWithVersion = `
  asset_fabric_catalog_entries AS entry
  JOIN asset_fabric_objects AS asset ON asset.id = entry.asset_id
  JOIN asset_fabric_versions AS version ON version.id = entry.pinned_version_id`;

/**
 * The sort option only picks a text from this table and does not become SQL itself. "IS NULL" is 0
 * for used entries and 1 for the others, so those without a last use come at the end.
 */
const orders: Record<NonNullable<AssetSearchOptions['sort']>, string> = {
  // Files that came together have one time, and keep their order.
  recent: 'entry.updated_at DESC, entry.rowid DESC',
  last_used:
    'entry.last_used_at IS NULL, entry.last_used_at DESC, entry.updated_at DESC, entry.asset_id, entry.scope_id',
  // Each ends with the whole key of an entry: pages are cut by offset, and must not shift against each other.
  name: 'entry.updated_at DESC, entry.asset_id, entry.scope_id', // among equal names
  size: 'version.total_bytes DESC, entry.updated_at DESC, entry.asset_id, entry.scope_id',
};

/** Sides that are at most 5 % apart count as square. Without both dimensions this is null, which equals nothing. */
const orientation = `(
  SELECT CASE
    WHEN min(width, height) <= 0 THEN NULL
    WHEN abs(width - height) <= 0.05 * max(width, height) THEN 'square'
    WHEN width > height THEN 'landscape' ELSE 'portrait' END
  FROM (SELECT version.metadata_json ->> '$.width' AS width, version.metadata_json ->> '$.height' AS height)
  WHERE typeof(width) IN ('integer', 'real') AND typeof(height) IN ('integer', 'real'))`;

/** The other places where the session finds the material: libraries may share it, and a star belongs to all of them. */
const sameMaterial = `
  asset_fabric_catalog_entries AS other
  WHERE other.asset_id = entry.asset_id AND other.removed_at IS NULL AND ${isReadableScope('other.scope_id')}`;
/**
 * The entry itself is among the places searched, so its own star counts as well.
 */
const hasStar = `EXISTS (SELECT 1 FROM ${sameMaterial} AND other.favorite = 1)`;

/**
 * Each key is the name of an option, and its condition binds the parameter of that name, apart
 * from the star, which needs none. For usage, both sides are 1 or 0: "unused" asks for entries
 * without a last use, any other value for the rest. In orientation, 1200 × 1150 is square, as 50
 * is within 5 % of 1200, which is 60; 1200 × 1100 is landscape. Folders hold assets, not entries,
 * so the same asset also matches in another library.
 */
const filters = {
  scopeId: 'entry.scope_id = @scopeId',
  query: `holds_words(@query, entry.title || ' ' || coalesce(entry.description, '') || ' ' || entry.tags_json)`,
  kind: 'version.media_kind = @kind',
  orientation: `${orientation} = @orientation`,
  usage: `(entry.last_used_at IS NULL) = (@usage = 'unused')`,
  favoriteOnly: hasStar,
  collectionId: 'entry.asset_id IN (SELECT asset_id FROM asset_fabric_folder_members WHERE folder_id = @collectionId)',
};

const libraryRank = `
  2 * (entry.scope_id NOT IN (${ownedScopes}))
  + (SELECT kind = 'personal' FROM asset_fabric_scopes WHERE id = entry.scope_id)`;

/** Defines functions for the connection on which assets are searched. */
export function defineSearchFunctions(database: SQLiteConnection): void {
  // Must be defined before a search with a text is prepared, as SQLite rejects unknown functions.
  // The result is turned into 1 or 0 because SQL has no use for a JavaScript boolean.
  database.function('holds_words', { deterministic: true }, (query, text) =>
    Number(holdsWords(String(query), String(text))),
  );
}

/** Searches all libraries that the session reads. */
export function searchAssets(
  context: AssetFabricContext,
  sessionId: string,
  options: AssetSearchOptions = {},
): { items: AssetSummary[]; nextCursor?: number } {
  assertSession(context, sessionId);
  const { cursor, limit, sort, once, ...wanted } = checkedSearch(context, sessionId, options);
  // A condition is added only for a value that is truthy, so an empty query or favoriteOnly: false
  // does not narrow the search.
  const conditions = Object.entries(filters).flatMap(([name, condition]) =>
    wanted[name as keyof typeof filters] ? [condition] : [],
  );
  const isByName = sort === 'name';
  // With "once", min() does more than compute a rank: in SQLite the plain columns beside a single
  // min() come from the row that holds the minimum, so id and title belong to the preferred
  // library. Without it, they could come from any row of the group. By name, all matches are read,
  // because the page can be cut only after sorting below.
  const found = context.database
    .prepare<[Record<string, unknown>], { id: number; title: string }>(
      `SELECT entry.rowid AS id, entry.title${once ? `, min(${libraryRank})` : ''} FROM ${entriesWithVersion}
       WHERE ${[`entry.removed_at IS NULL AND entry.scope_id IN (${readableScopes})`, ...conditions].join(' AND ')}
       ${once ? 'GROUP BY version.id' : ''}
       ORDER BY ${orders[sort]} ${isByName ? '' : 'LIMIT @rows OFFSET @cursor'}`,
    )
    .all({ ...wanted, sessionId, cursor, rows: limit + 1 });
  // SQLite knows neither the order of Chinese names nor that of numbers in names.
  const { compare } = new Intl.Collator(context.locale(), { numeric: true });
  // The sort is stable, so equal names keep the order from SQL. Numbers compare by value: "Photo
  // 2" comes before "Photo 10".
  const shown = isByName
    ? found.sort((one, other) => compare(one.title, other.title)).slice(cursor, cursor + limit + 1)
    : found;
  // One row more than the page was asked for, only to learn whether another page follows. With
  // cursor 40 and limit 20, a 21st row gives nextCursor 60 and is not shown itself.
  const entryIds = shown.map(({ id }) => id);
  return {
    items: readSummaries(context, entryIds.slice(0, limit)),
    ...(entryIds.length > limit && { nextCursor: cursor + limit }),
  };
}

export function listAssets(
  context: AssetFabricContext,
  sessionId: string,
  scopeId: string,
  limit = 50,
): AssetSummary[] {
  // Also checks the session. It must come before the query, which filters by library but not by
  // access.
  requireScope(context, sessionId, scopeId);
  // The limit is cut to a whole number from 1 to 100: 0 gives 1, 2.9 gives 2 and 500 gives 100.
  const entryIds = context.database
    .prepare<[string, number], number>(
      `SELECT rowid FROM asset_fabric_catalog_entries WHERE scope_id = ? AND removed_at IS NULL
       ORDER BY updated_at DESC, asset_id LIMIT ?`,
    )
    .pluck()
    .all(scopeId, Math.min(100, Math.max(1, Math.trunc(limit))));
  return readSummaries(context, entryIds);
}

export function getAsset(context: AssetFabricContext, sessionId: string, assetId: string): AssetSummary {
  assertSession(context, sessionId);
  // An asset may lie in several readable libraries. The lowest scope id is taken, so that repeated
  // calls show the same entry.
  const entryId = context.database
    .prepare<[{ sessionId: string; assetId: string }], number>(
      `SELECT rowid FROM asset_fabric_catalog_entries
       WHERE asset_id = @assetId AND removed_at IS NULL AND scope_id IN (${readableScopes}) ORDER BY scope_id LIMIT 1`,
    )
    .pluck()
    .get({ sessionId, assetId });
  if (entryId === undefined) throw new Error('Asset does not exist or is inaccessible');
  return readSummaries(context, [entryId])[0]!;
}

/** Apart from the search, which would otherwise collect the folders of every entry that it sorts. */
function readSummaries({ database }: AssetFabricContext, entryIds: readonly number[]): AssetSummary[] {
  // Checks neither access nor removal, so callers must pass only ids that their own query has
  // filtered.
  const read = database.prepare<[number], AssetSummaryRow>(`
    SELECT version.*, asset.shape, entry.scope_id, entry.title, entry.updated_at, entry.last_used_at, ${hasStar} AS favorite, (
      SELECT json_group_array(other.scope_id) FROM ${sameMaterial} AND other.scope_id <> entry.scope_id
    ) AS other_scope_ids_json, (
      SELECT json_group_array(folder.id) FROM asset_fabric_folders AS folder
      JOIN asset_fabric_folder_members AS member ON member.folder_id = folder.id
      WHERE folder.scope_id = entry.scope_id AND member.asset_id = entry.asset_id
    ) AS folder_ids_json
    FROM ${entriesWithVersion} WHERE entry.rowid = ?`);
  // One read for each id keeps the order that the caller sorted, which a single query with a list
  // of ids would not promise.
  return entryIds.map((entryId) => mapSummary(read.get(entryId)!));
}

/**
 * The name is the title in the library, not the name of the version. Fields without a value are
 * left out instead of being null, and so is the list of other libraries when it is empty.
 */
export function mapSummary(row: AssetSummaryRow): AssetSummary {
  return {
    ...versionFields(row),
    name: row.title,
    updatedAt: row.updated_at,
    ...(row.last_used_at !== null && { lastUsedAt: row.last_used_at }),
    favorite: row.favorite === 1,
    collectionIds: folderIds(row.folder_ids_json),
    ...(row.other_scope_ids_json !== '[]' && { otherScopeIds: JSON.parse(row.other_scope_ids_json) as string[] }),
  };
}

function folderIds(text: string): string[] {
  try {
    // Text that is JSON but no array, such as null, fails at filter and ends in the same error.
    // Members that are not strings are dropped silently.
    return (JSON.parse(text) as unknown[]).filter((id) => typeof id === 'string');
  } catch (error) {
    throw new Error('Asset collection membership JSON is corrupted', { cause: error });
  }
}

/** Reads one version by itself, whatever the libraries pin. */
export function getVersion(context: AssetFabricContext, sessionId: string, versionId: string): AssetVersionDetail {
  // Must come first, because readMembers does not look at access. Star and folders belong to
  // library entries, so a version read by itself has neither.
  const version = requireVersionAccess(context, sessionId, versionId);
  return {
    ...versionFields(version),
    name: version.name,
    favorite: false,
    collectionIds: [],
    versionNumber: version.version_number,
    members: readMembers(context, versionId),
  };
}

/**
 * The part that summaries and single versions have in common. Name, star and folders are added by
 * the callers, as they come from different places.
 */
function versionFields(row: AssetVersionRow & Pick<AssetSummaryRow, 'shape' | 'scope_id'>) {
  const metadata = storedMetadata(row);
  return {
    assetId: row.asset_id,
    versionId: row.id,
    shape: row.shape,
    mediaKind: row.media_kind,
    manifestDigest: row.manifest_digest,
    totalBytes: row.total_bytes,
    itemCount: row.item_count,
    integrityStatus: row.integrity_status,
    scopeId: row.scope_id,
    ...(row.content_digest !== null && { contentDigest: row.content_digest }),
    ...(metadata && { metadata }),
    createdAt: row.created_at,
  };
}

/**
 * Gives only the direct members, in the order of their ordinals: a member that is a container
 * itself is not opened. A version without members gives an empty list.
 */
function readMembers({ database }: AssetFabricContext, containerVersionId: string): AssetMember[] {
  return database
    .prepare<[string], { versionId: string; ordinal: number; logicalPath: string | null; role: string | null }>(
      `SELECT member_version_id AS versionId, ordinal, logical_path AS logicalPath, role
       FROM asset_fabric_version_entries WHERE container_version_id = ? ORDER BY ordinal`,
    )
    .all(containerVersionId)
    .map(({ versionId, ordinal, logicalPath, role }) => ({
      versionId,
      ordinal,
      ...(logicalPath !== null && { logicalPath }),
      ...(role !== null && { role }),
    }));
}
