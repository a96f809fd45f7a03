/*
 * Lists existing versions in the personal library of a session and remembers each request by its
 * effect id. A request is first normalized and compared with its hash; then one write looks for an
 * earlier effect, does the work and stores the result. One source is listed as the asset that it
 * is, while several become the members of a newly ingested set. Either way the version is pinned,
 * its members are opened to the library, and it goes into a folder if one is named.
 */
import type { AssetRef } from '../../../shared/contracts/assets.js';
import { isSha256 } from '../../../shared/values/is-sha256.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { assetCollectInputHash } from './artifact-identities.js';
import type { AssetCollectInput, AssetCollectResult } from './asset-fabric.js';
import type { AssetFabricContext } from './asset-fabric-context.js';
import { folderAssetIds, setFolderMembers } from './asset-folders.js';
import { ingestAsset } from './asset-ingest.js';
import { canonicalJson } from './asset-json.js';
import { normalizedTitle } from './asset-names.js';
import { assertSession, ensurePersonalCatalog } from './asset-scopes.js';
import { type AssetVersionAccessRow, assetRefOf, requireVersionAccess } from './asset-version-access.js';

/**
 * Counted after duplicates are dropped, so 101 ids of which two are equal still pass.
 */
const maxSources = 100;

type CollectRequest = Omit<AssetCollectInput, 'inputHash'>;

/** Puts a version into the personal library, or a set made of several. An effect that is repeated gives its first result. */
export function collectToPersonalCatalog(
  context: AssetFabricContext,
  sessionId: string,
  input: AssetCollectInput,
): AssetCollectResult {
  // Runs for repeats as well, which skip every later check of access.
  assertSession(context, sessionId);
  const { inputHash, request } = checkedRequest(input);
  // This text is stored and compared when the effect is repeated. If `canonicalJson` came to write
  // the same request differently, repeats of effects already stored would be refused.
  const requestJson = canonicalJson(request);
  if (assetCollectInputHash(request) !== inputHash) {
    throw new Error('Asset collect inputHash does not match the normalized input');
  }
  // Lookup, work and effect row share one write. When a step fails, no effect row stays behind, so
  // the same effect id can be tried again.
  return context.write(() => {
    const earlier = findEffect(context, request.effectId);
    if (earlier) {
      const isSame =
        earlier.session_id === sessionId && earlier.input_hash === inputHash && earlier.request_json === requestJson;
      if (!isSame) throw new Error('Asset collect effect is bound to a different Session or input');
      // Nothing is collected again here: an entry that the user has removed since then stays
      // removed.
      return JSON.parse(earlier.result_json) as AssetCollectResult;
    }
    const result = collect(context, sessionId, request);
    insertRow(context.database, 'asset_fabric_collect_effects', {
      effect_id: request.effectId,
      session_id: sessionId,
      input_hash: inputHash,
      request_json: requestJson,
      result_json: canonicalJson(result),
      created_at: context.now(),
    });
    return result;
  });
}

function checkedRequest({ inputHash, ...input }: AssetCollectInput): { inputHash: string; request: CollectRequest } {
  if (!input.effectId || !isSha256(inputHash)) throw new Error('Asset collect effect identity is invalid');
  // A set keeps the place of the first occurrence, so `a, b, a` becomes `a, b`. That order later
  // gives the members their ordinals.
  const sourceVersionIds = [...new Set(input.sourceVersionIds)];
  if (sourceVersionIds.length < 1 || sourceVersionIds.length > maxSources) {
    throw new Error(`Asset collect sourceVersionIds count must be 1–${maxSources}`);
  }
  return { inputHash, request: { ...input, sourceVersionIds } };
}

interface CollectEffectRow {
  session_id: string;
  input_hash: string;
  request_json: string;
  result_json: string;
}

/**
 * Searches by the effect id alone. An id used by another session is therefore found, and refused
 * by the caller, instead of being taken for a new one.
 */
function findEffect({ database }: AssetFabricContext, effectId: string): CollectEffectRow | undefined {
  return database
    .prepare<[string], CollectEffectRow>('SELECT * FROM asset_fabric_collect_effects WHERE effect_id = ?')
    .get(effectId);
}

function collect(context: AssetFabricContext, sessionId: string, request: CollectRequest): AssetCollectResult {
  const { folderId } = request;
  // Access to all sources is checked before the first row is written.
  const sources = request.sourceVersionIds.map((versionId) => requireVersionAccess(context, sessionId, versionId));
  const assetRef =
    sources.length === 1 ? singleSource(sources[0]!, request) : ingestSet(context, sessionId, { request, sources });
  const scopeId = ensurePersonalCatalog(context, sessionId);
  // Read again because a set did not exist when the sources were read, and pinning needs its row.
  const version = requireVersionAccess(context, sessionId, assetRef.versionId);
  pinCollected(context, scopeId, version, request.name);
  // Needed for a single source too, which may itself be a set. A plain file has no members, and
  // nothing is inserted.
  openMembers(context, scopeId, version.id);
  // Comes last, since the asset must be listed before it is put in a folder. A refusal here is
  // undone by the surrounding write.
  if (folderId !== undefined) addToFolder(context, sessionId, folderId, assetRef.assetId);
  return { scopeId, assetRef, ...(folderId !== undefined && { folderId }) };
}

function singleSource(source: AssetVersionAccessRow, { shape, members }: CollectRequest): AssetRef {
  // Naming the shape that the source already has is allowed, and so is an empty list of members.
  if ((shape !== undefined && shape !== source.shape) || members?.length) {
    throw new Error('Single-source collection cannot change the Asset shape or members');
  }
  return assetRefOf(source);
}

function ingestSet(
  context: AssetFabricContext,
  sessionId: string,
  { request, sources }: { request: CollectRequest; sources: readonly AssetVersionAccessRow[] },
): AssetRef {
  const { effectId, sourceVersionIds, shape = 'files' } = request;
  if (shape === 'file') throw new Error('Multiple sources cannot be collected as a file Asset');
  // These default members carry no path, so a request for a folder has to bring its own.
  const members = request.members ?? sourceVersionIds.map((versionId) => ({ versionId }));
  // The length is compared as well, because `every` alone would accept the members `a` for the
  // sources `a, b`.
  const isInOrder =
    members.length === sourceVersionIds.length &&
    members.every(({ versionId }, index) => versionId === sourceVersionIds[index]);
  if (!isInOrder) throw new Error('Asset collect members must exactly match sourceVersionIds order');
  // The key is derived from the effect id, so the set can be found again by it. Sizes add up,
  // three files of 10 bytes giving 30, and a single source that is not verified makes the whole
  // set unverified.
  return ingestAsset(context, sessionId, {
    ingestKey: `collect:${effectId}`,
    name: request.name ?? context.copy('asset.collectionName', { count: sources.length }),
    kind: 'file',
    shape,
    totalBytes: sources.reduce((sum, { total_bytes }) => sum + total_bytes, 0),
    integrityStatus: sources.every(({ integrity_status }) => integrity_status === 'verified')
      ? 'verified'
      : 'unverified',
    members,
    metadata: { collectedFromVersionIds: sourceVersionIds },
  });
}

function pinCollected(
  { database, now }: AssetFabricContext,
  scopeId: string,
  version: AssetVersionAccessRow,
  name: string | undefined,
): void {
  // Sees listed entries only. A removed one does not block another version, which is how the user
  // changes the pin.
  const pinned = database
    .prepare<[string, string], string>(
      `SELECT pinned_version_id FROM asset_fabric_catalog_entries
       WHERE scope_id = ? AND asset_id = ? AND removed_at IS NULL`,
    )
    .pluck()
    .get(scopeId, version.asset_id);
  if (pinned !== undefined && pinned !== version.id) {
    throw new Error(
      'Asset is already collected with another pinned version; use an explicit version update: the user removes that one from the personal library, then this one can be collected',
    );
  }
  // A removed entry still has its row, so the insert meets a conflict and brings it back with the
  // new pin. Title, description and favourite are not in the update and keep their values; the
  // name of the request counts only for a new row. A new row borrows a description from any
  // library that has one for the asset.
  database
    .prepare(`
      INSERT INTO asset_fabric_catalog_entries (
        scope_id, asset_id, pinned_version_id, title, description, created_at, updated_at)
      VALUES (@scopeId, @assetId, @versionId, @title, (
        SELECT description FROM asset_fabric_catalog_entries
        WHERE asset_id = @assetId AND description IS NOT NULL LIMIT 1), @now, @now)
      ON CONFLICT (scope_id, asset_id)
      DO UPDATE SET pinned_version_id = excluded.pinned_version_id, removed_at = NULL, revision = revision + 1,
        updated_at = excluded.updated_at`)
    .run({
      scopeId,
      assetId: version.asset_id,
      versionId: version.id,
      title: name === undefined ? version.name : normalizedTitle(name, 'Asset collect name'),
      now: now(),
    });
}

/** Whoever reads the library may read the files of the set too, when their own libraries are gone. */
function openMembers({ database }: AssetFabricContext, scopeId: string, containerVersionId: string): void {
  // Rows that are already there are skipped, so collecting the same set under another effect does
  // no harm.
  database
    .prepare(`
      INSERT INTO asset_fabric_member_access (scope_id, container_version_id, member_version_id)
      SELECT ?, container_version_id, member_version_id FROM asset_fabric_version_entries
      WHERE container_version_id = ? ORDER BY ordinal
      ON CONFLICT DO NOTHING`)
    .run(scopeId, containerVersionId);
}

function addToFolder(context: AssetFabricContext, sessionId: string, folderId: string, assetId: string): void {
  // Reading before the check of access is safe, because `setFolderMembers` refuses a folder of others.
  const present = folderAssetIds(context, folderId);
  // The whole list is handed over, present members first. An asset that is already in the folder
  // keeps its place.
  setFolderMembers(context, sessionId, folderId, [...new Set([...present, assetId])]);
}
