/*
 * Turns one ingest request into catalog rows: an asset object, a version with its members, a
 * replica row when a file locator is given, a library entry and a reference for the session.
 * ingestAsset normalizes and hashes the request, then runs the steps inside one context.write,
 * with the NewVersion record passed from step to step. The session and its ingest key identify a
 * request, so a repetition gets the earlier AssetRef and writes nothing. When the very same
 * version is still stored, the four insertion steps are skipped and just the library entry,
 * reference, access and replica are renewed.
 */
import type { AssetRef } from '../../../shared/contracts/assets.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { preparedStatement } from '../../infrastructure/sqlite/prepared-statement.js';
import type { AssetIngestInput, AssetShape } from './asset-fabric.js';
import type { AssetFabricContext } from './asset-fabric-context.js';
import { findIngest, insertIngest } from './asset-ingest-records.js';
import { type IngestRequest, normalizedIngestRequest } from './asset-ingest-request.js';
import { canonicalJson, sha256, stableId } from './asset-json.js';
import { fittingTitle } from './asset-names.js';
import { recordAvailableFileReplica } from './asset-replicas.js';
import {
  type AssetScopeRow,
  assertSession,
  ensureSessionProject,
  ownedScopes,
  requireOwnScope,
} from './asset-scopes.js';
import { noteVersionAccess, requireVersionAccess } from './asset-version-access.js';

/** A prompt of usual length. */
const longestDescription = 2_000;
/**
 * Used by insertReplica and placeReplica alike, so a replica that names no connector lands under
 * the same one on both paths.
 */
const defaultConnector = 'local.import';

/**
 * What the steps of one ingest share. All rows of one ingest carry the same `now`, and the ids in
 * assetRef are settled before the first insertion.
 */
interface NewVersion {
  sessionId: string;
  request: IngestRequest;
  metadataJson: string | null;
  scope: AssetScopeRow;
  assetRef: AssetRef & { shape: AssetShape };
  manifestDigest: string;
  versionNumber: number;
  now: string;
}

/** Creates a version, and its asset when that is new, and lists it in a library; or finds what the key gave before. */
export function ingestAsset(context: AssetFabricContext, sessionId: string, input: AssetIngestInput): AssetRef {
  assertSession(context, sessionId);
  const request = normalizedIngestRequest(input);
  // First: it has limits of its own, with their own messages.
  const metadataJson = request.metadata ? canonicalJson(request.metadata) : null;
  // Canonical text sorts keys and drops undefined members, so requests that differ in key order
  // alone hash alike and count as a repetition.
  const inputHash = sha256('ambrel.asset-fabric.ingest-input.v1', canonicalJson(request));
  return context.write(() => {
    // Before any question of access: a repetition succeeds even when the session has lost the library meanwhile.
    const earlier = findIngest(context, sessionId, request.ingestKey);
    if (earlier?.inputHash === inputHash) return earlier.assetRef;
    if (earlier) throw new Error('Asset ingest identity is bound to different input');

    const version = { ...newVersion(context, sessionId, request), metadataJson };
    // Asked before anything is inserted, since after insertVersion the answer would be yes for a
    // new version too. The answer also decides which of the two replica paths runs.
    const isKept = hasVersion(context, version);
    if (!isKept) {
      // Must come before pinInCatalog: the ownership check looks for a library entry of this
      // asset, and an entry pinned first would satisfy it by itself.
      ensureAsset(context, version);
      assertMembersFit(context, version);
      insertVersion(context, version);
      insertReplica(context, version);
    }
    pinInCatalog(context, version, input.listing);
    referToVersion(context, version);
    noteVersionAccess(context, sessionId, version.assetRef);
    // Comes after the reference and the access note, because recordAvailableFileReplica looks the
    // version up on behalf of the session.
    if (isKept) placeReplica(context, version);
    // Stores the hash beside the key, which is what the comparison at the top reads when the key
    // comes again.
    insertIngest(context, { sessionId, ingestKey: request.ingestKey, inputHash, assetRef: version.assetRef });
    return version.assetRef;
  });
}

/**
 * Settles scope, ids and digest without inserting the version. Ids that the request leaves out
 * follow from session and key, so the same pair leads to the same asset and version even after its
 * ingest record has gone.
 */
function newVersion(
  context: AssetFabricContext,
  sessionId: string,
  request: IngestRequest,
): Omit<NewVersion, 'metadataJson'> {
  const { ingestKey, shape, versionNumber = 1 } = request;
  const scopeId = request.scopeId ?? ensureSessionProject(context, sessionId);
  const scope = requireOwnScope(context, sessionId, scopeId);
  // A request without a number gets 1. Values such as 0, 1.5 or 2 to the power of 53 are refused.
  if (!Number.isSafeInteger(versionNumber) || versionNumber < 1) throw new Error('Asset versionNumber is invalid');
  const assetId = request.assetId ?? stableId('asset', sessionId, ingestKey);
  const versionId = request.versionId ?? stableId('version', sessionId, ingestKey);
  const assetRef = { assetId, versionId, shape };
  // Needs the finished ids, because they are part of the manifest.
  const manifestDigest = digestOf(request, assetRef);
  return { sessionId, request, scope, assetRef, manifestDigest, versionNumber, now: context.now() };
}

/** Whether the very same version is there, as when others went on using it after its project was removed. */
function hasVersion({ database }: AssetFabricContext, version: NewVersion): boolean {
  // Name and metadata are not in the digest. A kept version therefore retains the name and
  // metadata it was first stored with, while a new name still reaches the library as the default
  // title.
  const { assetRef, manifestDigest } = version;
  return (
    preparedStatement<[string, string]>(
      database,
      'SELECT 1 FROM asset_fabric_versions WHERE id = ? AND manifest_digest = ?',
    ).get(assetRef.versionId, manifestDigest) !== undefined
  );
}

/**
 * For a version that was kept. An offline replica or one without a locator is passed over, and
 * neither a replicaId nor an etag from the request is used: the id follows from version, connector
 * and locator.
 */
function placeReplica(context: AssetFabricContext, { sessionId, request, assetRef }: NewVersion): void {
  const { runtimeLocator, connectorId = defaultConnector, state } = request.replica ?? {};
  if (!runtimeLocator || state === 'offline') return;
  recordAvailableFileReplica(context, sessionId, assetRef.versionId, { connectorId, runtimeLocator });
}

/** Ensures that the asset can get a version: when it exists, the session must own a library that lists it. */
function ensureAsset({ database }: AssetFabricContext, { sessionId, scope, assetRef, now }: NewVersion): void {
  const { assetId, shape } = assetRef;
  // One changed row means the asset is new and needs no ownership check. Zero means the id was
  // taken, and the checks below decide whether this session may add to it.
  const { changes } = preparedStatement(
    database,
    `INSERT INTO asset_fabric_objects (id, tenant_id, shape, created_at) VALUES (?, ?, ?, ?) ON CONFLICT DO NOTHING`,
  ).run(assetId, scope.tenant_id, shape, now);
  if (changes > 0) return;
  const existing = preparedStatement<[string], { tenant_id: string; shape: AssetShape }>(
    database,
    'SELECT tenant_id, shape FROM asset_fabric_objects WHERE id = ?',
  ).get(assetId)!;
  // Tenant and shape stay fixed for the life of an asset: one created as 'file' cannot get a
  // version of shape 'files'.
  if (existing.tenant_id !== scope.tenant_id || existing.shape !== shape) {
    throw new Error('Asset identity is bound to a different tenant or shape');
  }
  // The query does not look at removed_at, so an entry that was taken out of an owned library
  // still counts, and pinInCatalog can then bring it back.
  const isOwned = preparedStatement(
    database,
    `SELECT 1 FROM asset_fabric_catalog_entries WHERE asset_id = @assetId AND scope_id IN (${ownedScopes})`,
  ).get({ sessionId, assetId });
  if (!isOwned) throw new Error('Asset identity is not in a writable scope for the current Session');
}

/**
 * Members must be reachable for the session, be files themselves, and add up: members of 8 and 12
 * bytes need a totalBytes of 20. A member listed twice is counted twice.
 */
function assertMembersFit(context: AssetFabricContext, { sessionId, request }: NewVersion): void {
  if (request.shape === 'file') return;
  const members = request.members.map(({ versionId }) => requireVersionAccess(context, sessionId, versionId));
  if (members.some(({ shape }) => shape !== 'file')) {
    throw new Error('Compound Asset V1 supports only file members');
  }
  if (members.reduce((sum, { total_bytes }) => sum + total_bytes, 0) !== request.totalBytes) {
    throw new Error('Compound Asset totalBytes does not match its members');
  }
}

function insertVersion({ database }: AssetFabricContext, version: NewVersion): void {
  const { request, assetRef, versionNumber, now } = version;
  const { versionId } = assetRef;
  // item_count is at least 1: a plain file without members counts as 1, a set of three as 3.
  insertRow(database, 'asset_fabric_versions', {
    id: versionId,
    asset_id: assetRef.assetId,
    version_number: versionNumber,
    name: request.name,
    media_kind: request.kind,
    manifest_digest: version.manifestDigest,
    content_digest: request.contentDigest ?? null,
    total_bytes: request.totalBytes,
    item_count: Math.max(1, request.members.length),
    integrity_status: request.integrityStatus,
    metadata_json: version.metadataJson,
    created_at: now,
  });
  for (const member of request.members) {
    insertRow(database, 'asset_fabric_version_entries', {
      container_version_id: versionId,
      member_version_id: member.versionId,
      ordinal: member.ordinal,
      logical_path: member.logicalPath ?? null,
      role: member.role ?? null,
    });
  }
}

function digestOf(request: IngestRequest, assetRef: AssetRef): string {
  // The ids are part of the digest, so equal bytes under two version ids give two digests. Any
  // change to these fields or to either tag would keep hasVersion from recognizing versions
  // already stored.
  const manifest = {
    schema: 'ambrel.asset-manifest.v1',
    ...assetRef,
    mediaKind: request.kind,
    contentDigest: request.contentDigest,
    totalBytes: request.totalBytes,
    members: request.members,
  };
  return sha256('ambrel.asset-fabric.manifest.v1', canonicalJson(manifest));
}

/**
 * Unlike placeReplica, this one also stores a replica that is offline, and it throws when a
 * locator is empty or the asset is a compound one.
 */
function insertReplica({ database }: AssetFabricContext, { request, assetRef, now }: NewVersion): void {
  const { replica, shape } = request;
  if (!replica) return;
  if (shape !== 'file') throw new Error('Compound Assets do not store a physical locator directly');
  if (!replica.runtimeLocator) throw new Error('Asset replica locator is invalid');
  const { connectorId = defaultConnector, state = 'available' } = replica;
  insertRow(database, 'asset_fabric_replicas', {
    id: replica.replicaId ?? stableId('replica', assetRef.versionId, connectorId),
    version_id: assetRef.versionId,
    connector_id: connectorId,
    runtime_locator: replica.runtimeLocator,
    state,
    etag: replica.etag ?? null,
    created_at: now,
    updated_at: now,
  });
}

/** The library shows the newest version, and shows it again when the asset had been removed. */
function pinInCatalog(
  { database }: AssetFabricContext,
  { scope, assetRef, request, now }: NewVersion,
  { title = request.name, description = '' }: NonNullable<AssetIngestInput['listing']> = {},
): void {
  // On a conflict the title is replaced, but an empty or blank description becomes NULL and
  // coalesce keeps the old one. A description of 2,500 characters is cut to 2,000. created_at
  // keeps its first value, and revision grows by one each time.
  preparedStatement(
    database,
    `INSERT INTO asset_fabric_catalog_entries (
       scope_id, asset_id, pinned_version_id, title, description, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (scope_id, asset_id) DO UPDATE SET pinned_version_id = excluded.pinned_version_id,
       title = excluded.title, description = coalesce(excluded.description, description), removed_at = NULL,
       revision = revision + 1, updated_at = excluded.updated_at`,
  ).run(
    scope.id,
    assetRef.assetId,
    assetRef.versionId,
    fittingTitle(title),
    description.trim().slice(0, longestDescription) || null,
    now,
    now,
  );
}

/**
 * A second ingest of the version leaves the first reference as it is, including its source scope.
 * Project deletion goes by that source scope to find out who uses a library's material.
 */
function referToVersion({ database }: AssetFabricContext, { sessionId, scope, assetRef, now }: NewVersion): void {
  preparedStatement(
    database,
    `INSERT INTO asset_fabric_session_refs (session_id, version_id, role, source_scope_id, created_at)
     VALUES (?, ?, 'working', ?, ?) ON CONFLICT (session_id, version_id, role) DO NOTHING`,
  ).run(sessionId, assetRef.versionId, scope.id, now);
}
