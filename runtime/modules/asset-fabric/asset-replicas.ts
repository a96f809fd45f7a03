/*
 * Finds and records where the bytes of a version lie, as rows that pair a connector with a
 * locator. The functions that take a session first check its access to the version, then read or
 * change the replica rows. Where one replica must be chosen, the shared order bestFirst decides,
 * and runtimeReplica joins the row with the facts of its version. Rows are marked and moved here
 * but never deleted, and no file is opened.
 */
import { isAbsolute } from 'node:path';
import { preparedStatement } from '../../infrastructure/sqlite/prepared-statement.js';
import type { RuntimeReplica } from './asset-fabric.js';
import type { AssetFabricContext } from './asset-fabric-context.js';
import { stableId } from './asset-json.js';
import {
  assetRefOf,
  type FileVersionRow,
  findAccessibleVersions,
  requireVersionAccess,
  requireVersionRef,
} from './asset-version-access.js';

interface ReplicaRow {
  id: string;
  connector_id: string;
  runtime_locator: string;
  state: 'available' | 'offline';
  etag: string | null;
}

/**
 * Goes unescaped into a quoted LIKE pattern in bestFirst, so it must not contain a quote, a
 * percent sign or an underscore.
 */
const projectConnector = 'project.workspace:';

/** The connector of files that lie in the folder of a project for the user to see. */
export const projectConnectorId = (folderId: string): string => `${projectConnector}${folderId}`;

/**
 * The files of the sample projects may go with an update, and those in project folders may be edited by anybody, so any other
 * copy is better.
 */
const bestFirst = `state = 'available' DESC, connector_id = 'sample.workspace',
  state = 'available' AND connector_id LIKE '${projectConnector}%', updated_at DESC, id`;

/**
 * Without a replicaId the best replica is taken; with one, just that replica, and only if it
 * belongs to this version. An offline replica is returned when no available one matches, so
 * callers must look at `state`.
 */
export function resolveReplicaForRuntime(
  context: AssetFabricContext,
  sessionId: string,
  versionId: string,
  replicaId?: string,
): RuntimeReplica {
  const version = requireVersionAccess(context, sessionId, versionId);
  // Comparisons yield 0 or 1 and 0 sorts first. Among available copies an imported one thus
  // precedes one in a project folder, and that precedes a sample; offline copies follow. A null
  // replicaId turns the condition into id = id, which holds for each row.
  const replica = preparedStatement<[object], ReplicaRow>(
    context.database,
    `SELECT id, connector_id, runtime_locator, state, etag FROM asset_fabric_replicas
     WHERE version_id = @versionId AND id = coalesce(@replicaId, id) ORDER BY ${bestFirst} LIMIT 1`,
  ).get({ versionId, replicaId: replicaId ?? null });
  if (!replica) throw new Error('Asset replica does not exist or is inaccessible');
  return runtimeReplica(version, replica);
}

/**
 * The counterpart for many versions does not throw for single ones: a version that is out of reach
 * or has no replica is simply absent from the map.
 */
export function resolveReplicasForRuntime(
  context: AssetFabricContext,
  sessionId: string,
  versionIds: readonly string[],
): Map<string, RuntimeReplica> {
  const versions = findAccessibleVersions(context, sessionId, versionIds);
  const replicas = preparedStatement<[string], ReplicaRow & { version_id: string }>(
    context.database,
    `SELECT version_id, id, connector_id, runtime_locator, state, etag FROM asset_fabric_replicas
     WHERE version_id IN (SELECT value FROM json_each(?)) ORDER BY version_id, ${bestFirst}`,
  ).all(JSON.stringify(versionIds));
  const best = new Map<string, RuntimeReplica>();
  for (const { version_id: versionId, ...replica } of replicas) {
    const version = versions.get(versionId);
    // Rows of one version arrive best first, so the first one is kept and later ones are ignored.
    if (version && !best.has(versionId)) best.set(versionId, runtimeReplica(version, replica));
  }
  return best;
}

/**
 * Gives an empty list when the version is reachable but has no available copy.
 */
export function listAvailableReplicas(
  context: AssetFabricContext,
  sessionId: string,
  versionId: string,
): RuntimeReplica[] {
  const version = requireVersionAccess(context, sessionId, versionId);
  return preparedStatement<[string], ReplicaRow>(
    context.database,
    `SELECT id, connector_id, runtime_locator, state, etag FROM asset_fabric_replicas
     WHERE version_id = ? AND state = 'available' ORDER BY ${bestFirst}`,
  )
    .all(versionId)
    .map((replica) => runtimeReplica(version, replica));
}

/**
 * A null etag or content digest leaves its key out of the result instead of passing null on.
 */
function runtimeReplica(version: FileVersionRow, replica: ReplicaRow): RuntimeReplica {
  return {
    assetRef: assetRefOf(version),
    replicaId: replica.id,
    connectorId: replica.connector_id,
    runtimeLocator: replica.runtime_locator,
    state: replica.state,
    ...(replica.etag !== null && { etag: replica.etag }),
    ...(version.content_digest !== null && { contentDigest: version.content_digest }),
    totalBytes: version.total_bytes,
  };
}

/**
 * Takes no session and checks no access, so that question is up to the caller.
 */
export function hasAvailableReplica({ database }: AssetFabricContext, versionId: string): boolean {
  return (
    database
      .prepare(`SELECT 1 FROM asset_fabric_replicas WHERE version_id = ? AND state = 'available'`)
      .get(versionId) !== undefined
  );
}

export function markReplicaOffline(
  context: AssetFabricContext,
  sessionId: string,
  versionId: string,
  replicaId: string,
): void {
  requireVersionAccess(context, sessionId, versionId);
  // The condition on version_id matters: access was checked for this version, and a replica id of
  // another one must not be changed through it. An id that does not match changes nothing and
  // raises no error.
  context.database
    .prepare(`UPDATE asset_fabric_replicas SET state = 'offline', updated_at = ? WHERE id = ? AND version_id = ?`)
    .run(context.now(), replicaId, versionId);
}

export function recordAvailableFileReplica(
  context: AssetFabricContext,
  sessionId: string,
  versionId: string,
  { connectorId, runtimeLocator }: { connectorId: string; runtimeLocator: string },
): string {
  const { shape } = requireVersionRef(context, sessionId, versionId);
  // Checks the form alone, not whether the file exists. The locator must be an absolute path on
  // the system this runs on, and a connector id of blanks counts as empty.
  const isSound =
    shape === 'file' &&
    connectorId.trim() !== '' &&
    connectorId.length <= 120 &&
    isAbsolute(runtimeLocator) &&
    !runtimeLocator.includes('\0');
  if (!isSound) throw new Error('Asset file replica is invalid');
  // A renamed folder changes the locators of its replicas, never their ids. So this place may stand under another id,
  // and the id that belongs to it may stand for another place, which then moves here.
  const now = context.now();
  // Suppose the row made for /a/x was moved to /b/x by a renamed folder. Recording /b/x meets the
  // first conflict and returns the old id; recording /a/x meets the second and moves that row
  // back. The returned id may therefore differ from the derived one. Both conflicts end in an
  // update, so a row always comes back.
  return preparedStatement<string[], string>(
    context.database,
    `
      INSERT INTO asset_fabric_replicas (id, version_id, connector_id, runtime_locator, state, created_at, updated_at)
      VALUES (?, ?, ?, ?, 'available', ?, ?)
      ON CONFLICT (version_id, connector_id, runtime_locator)
      DO UPDATE SET state = 'available', updated_at = excluded.updated_at
      ON CONFLICT (id)
      DO UPDATE SET runtime_locator = excluded.runtime_locator, state = 'available', updated_at = excluded.updated_at
      RETURNING id`,
  )
    .pluck()
    .get(
      stableId('replica', versionId, connectorId, runtimeLocator),
      versionId,
      connectorId,
      runtimeLocator,
      now,
      now,
    )!;
}
