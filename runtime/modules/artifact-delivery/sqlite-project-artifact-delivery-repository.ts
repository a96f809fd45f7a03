/*
 * Records in SQLite how far each asset version has come on its way into a project folder, and
 * lists the files, cards and materials that the same database knows of. A delivery row is found by
 * version, project and folder: `upsertPendingDelivery` makes it pending, then
 * `markDeliveryCompleted` or `markDeliveryFailed` settles it through `#change`. Those two only
 * update, so the pending row has to be there first. Most lists start from or join the folder
 * binding of the project, which ties a row to its project.
 */
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { optionalText } from '../../infrastructure/sqlite/optional-text.js';
import { preparedStatement } from '../../infrastructure/sqlite/prepared-statement.js';
import { takenAwayError } from '../../project-folder/project-assets.js';
import type {
  CardWithoutFile,
  DeliveredProjectFile,
  ProjectArtifactDeliveryRepository,
  ProjectDeliveryIdentity,
  ProjectDeliveryKey,
  StoredProjectDelivery,
  UndeliveredMaterial,
} from './project-artifact-delivery-repository.js';

/**
 * Each statement that uses this condition must bind all three names: `getDeliveryIdentity` passes
 * its key as it is, `#change` passes them beside its own values.
 */
const ofDelivery = 'version_id = @versionId AND project_id = @projectId AND folder_id = @folderId';

export class SQLiteProjectArtifactDeliveryRepository implements ProjectArtifactDeliveryRepository {
  readonly #database: SQLiteConnection;
  /**
   * Gives the text for `created_at` and `updated_at`. `listDeliveries` sorts by that text, so its
   * values must sort as their times do.
   */
  readonly #now: () => string;

  constructor({ database, now }: { database: SQLiteConnection; now: () => string }) {
    this.#database = database;
    this.#now = now;
  }

  /**
   * Goes from the session to its project, the folders bound to that and the completed deliveries
   * in them. The ids travel as one JSON text that `json_each` unfolds, so the SQL stays the same
   * for two ids or two hundred, and an id given twice does not double its rows.
   */
  listCompletedProjectFiles(sessionId: string, versionIds: readonly string[]): DeliveredProjectFile[] {
    if (versionIds.length === 0) return [];
    return preparedStatement<[string, string], DeliveredProjectFile>(
      this.#database,
      `SELECT version_id AS versionId, folder_id AS folderId, relative_path AS relativePath,
              total_bytes AS totalBytes, canonical_path AS projectRoot
       FROM sessions
       JOIN project_folder_bindings AS folder ON folder.project_id = sessions.project_id
       JOIN project_artifact_deliveries AS delivery
         ON delivery.project_id = folder.project_id AND delivery.folder_id = folder.id
       WHERE sessions.id = ? AND delivery.status = 'completed'
         AND delivery.version_id IN (SELECT value FROM json_each(?))`,
    ).all(sessionId, JSON.stringify(versionIds));
  }

  /**
   * Starts from the cards on the canvases, not from the deliveries, so a file counts here without
   * a delivery row. The path is joined from both parts: directory `boards/a` and file `cat.png`
   * give `boards/a/cat.png`. A revision that leads to no version gets NULL as its `versionId`,
   * which `IN` never matches, so its card drops out. `json_valid` comes first because `->>` fails
   * on malformed JSON.
   */
  listCardFiles(sessionId: string, versionIds: readonly string[]): DeliveredProjectFile[] {
    if (versionIds.length === 0) return [];
    // The revision knows what the file holds: an asset, or the item that was made of a file from outside.
    return preparedStatement<[string, string], DeliveredProjectFile>(
      this.#database,
      `SELECT CASE WHEN revision.availability = 'asset' THEN revision.locator
                WHEN json_valid(artifact.item_json) THEN artifact.item_json ->> '$.assetRef.versionId' END AS versionId,
              folder.id AS folderId, canvas.directory_path || '/' || node.file_path AS relativePath,
              revision.byte_size AS totalBytes, folder.canonical_path AS projectRoot
       FROM sessions
       JOIN project_folder_bindings AS folder ON folder.project_id = sessions.project_id
       JOIN canvases AS canvas ON canvas.project_id = folder.project_id
       JOIN vevavi_nodes AS node ON node.vevavi_id = canvas.id AND node.trashed_at IS NULL
       JOIN node_revisions AS revision ON revision.id = node.current_revision_id
       LEFT JOIN artifact_versions AS artifact ON artifact.item_id = revision.artifact_item_id
       WHERE sessions.id = ? AND node.file_path IS NOT NULL AND canvas.directory_path IS NOT NULL
         AND versionId IN (SELECT value FROM json_each(?))`,
    ).all(sessionId, JSON.stringify(versionIds));
  }

  /**
   * Reads the row whatever its status, and gives undefined if there is none. Role, hash and size
   * are those of the first `upsertPendingDelivery`, as no update in this class touches them.
   */
  getDeliveryIdentity(key: ProjectDeliveryKey): ProjectDeliveryIdentity | undefined {
    return this.#database
      .prepare<[ProjectDeliveryKey], ProjectDeliveryIdentity>(
        `SELECT role, content_hash AS contentHash, total_bytes AS totalBytes
         FROM project_artifact_deliveries WHERE ${ofDelivery}`,
      )
      .get(key);
  }

  /**
   * Inserts a pending row, or puts a failed one back to pending without its error. The `WHERE`
   * leaves a pending or completed row as it is, so a repeated call cannot undo a finished
   * delivery. On a conflict the given role, hash and size are ignored: a failed row of 10 bytes,
   * called again with 12, is pending with 10.
   */
  upsertPendingDelivery(key: ProjectDeliveryKey, { role, contentHash, totalBytes }: ProjectDeliveryIdentity): void {
    const { versionId, projectId, folderId } = key;
    this.#database
      .prepare(
        `INSERT INTO project_artifact_deliveries
           (version_id, project_id, folder_id, role, content_hash, total_bytes, status, created_at, updated_at)
         VALUES (@versionId, @projectId, @folderId, @role, @contentHash, @totalBytes, 'pending', @now, @now)
         ON CONFLICT DO UPDATE SET status = 'pending', error = NULL, updated_at = @now WHERE status = 'failed'`,
      )
      .run({ versionId, projectId, folderId, role, contentHash, totalBytes, now: this.#now() });
  }

  /**
   * Clears the error as well, so a completed row does not carry the one of an earlier attempt.
   */
  markDeliveryCompleted(key: ProjectDeliveryKey, relativePath: string): void {
    this.#change(key, `status = 'completed', relative_path = @detail, error = NULL`, relativePath);
  }

  /**
   * Drops the path, so a failed row names no file. If the error equals `takenAwayError`,
   * `listDeliveries` leaves the row out.
   */
  markDeliveryFailed(key: ProjectDeliveryKey, error: string): void {
    this.#change(key, `status = 'failed', relative_path = NULL, error = @detail`, error);
  }

  #change({ versionId, projectId, folderId }: ProjectDeliveryKey, assignments: string, detail: string): void {
    this.#database
      .prepare(`UPDATE project_artifact_deliveries SET ${assignments}, updated_at = @now WHERE ${ofDelivery}`)
      .run({ versionId, projectId, folderId, detail, now: this.#now() });
  }

  /**
   * Picks one session for each delivery: first those that refer to the version, then the lowest
   * rowid. With sessions 3, 5 and 8, of which 5 and 8 refer to it, 5 is taken; if none does, 3. A
   * delivery whose project has no session is dropped at the end. `IS NOT` keeps the rows whose
   * error is NULL, which `<>` would lose. A missing path is left out of the result instead of
   * being given as null.
   */
  listDeliveries(): StoredProjectDelivery[] {
    return this.#database
      .prepare<[string], StoredProjectDelivery & { relativePath: string | null; sessionId: string | null }>(
        `SELECT delivery.version_id AS versionId, delivery.project_id AS projectId, folder_id AS folderId, role,
                total_bytes AS totalBytes, relative_path AS relativePath, canonical_path AS projectRoot,
                (SELECT id FROM sessions WHERE sessions.project_id = delivery.project_id
                 ORDER BY EXISTS (SELECT 1 FROM asset_fabric_session_refs AS reference
                                  WHERE reference.session_id = sessions.id
                                    AND reference.version_id = delivery.version_id) DESC, rowid
                 LIMIT 1) AS sessionId
         FROM project_artifact_deliveries AS delivery
         JOIN project_folder_bindings AS folder
           ON folder.id = delivery.folder_id AND folder.project_id = delivery.project_id
         WHERE delivery.error IS NOT ?
         ORDER BY delivery.updated_at`,
      )
      .all(takenAwayError)
      .flatMap(({ relativePath, sessionId, ...delivery }) =>
        sessionId === null ? [] : [{ ...delivery, sessionId, ...(relativePath !== null && { relativePath }) }],
      );
  }

  /**
   * `pluck` gives the bare path of each row. The order is not fixed, and replicas in another state
   * are left out.
   */
  listPathsOf(versionId: string): string[] {
    return this.#database
      .prepare<[string], string>(
        `SELECT runtime_locator FROM asset_fabric_replicas WHERE version_id = ? AND state = 'available'`,
      )
      .pluck()
      .all(versionId);
  }

  /**
   * The session is the one with the lowest rowid on the same canvas. A canvas without a session
   * yields none of its cards, since the condition on `sessionId` tests the result of that
   * subquery.
   */
  listCardsWithoutFile(): CardWithoutFile[] {
    return this.#database
      .prepare<[], CardWithoutFile>(
        `SELECT (SELECT id FROM sessions WHERE vevavi_id = canvas.id ORDER BY rowid LIMIT 1) AS sessionId,
                canvas.project_id AS projectId, node.kind, node.data_json AS dataJson
         FROM project_folder_bindings AS folder
         JOIN canvases AS canvas ON canvas.project_id = folder.project_id
         JOIN vevavi_nodes AS node ON node.vevavi_id = canvas.id
         WHERE node.trashed_at IS NULL AND node.file_path IS NULL AND sessionId IS NOT NULL
         ORDER BY node.rowid`,
      )
      .all();
  }

  /**
   * Without a project, `coalesce` compares the id with itself, so all projects are searched. A
   * delivery row in any status, even a failed one, keeps a material out. `made IS NOT NULL` is
   * needed because a single NULL in the list would make `NOT IN` match nothing. `places` is `[]`
   * when no replica is available, so there is always JSON to parse. Unlike in `listDeliveries`, a
   * material whose project has no session stays, without a `sessionId`.
   */
  listUndeliveredMaterials(projectId?: string): UndeliveredMaterial[] {
    // What was made in a conversation is in the package, with the versions of its card.
    return this.#database
      .prepare<
        [string | null],
        Omit<UndeliveredMaterial, 'places'> & { sessionId: string | null; contentHash: string | null; places: string }
      >(
        `SELECT entry.pinned_version_id AS versionId, folder.project_id AS projectId, folder.id AS folderId,
                canonical_path AS projectRoot, content_digest AS contentHash, total_bytes AS totalBytes,
                (SELECT id FROM sessions WHERE project_id = folder.project_id ORDER BY rowid LIMIT 1) AS sessionId,
                (SELECT json_group_array(runtime_locator) FROM asset_fabric_replicas
                 WHERE version_id = entry.pinned_version_id AND state = 'available') AS places
         FROM project_folder_bindings AS folder
         JOIN asset_fabric_scopes AS scope ON scope.kind = 'project' AND scope.name = 'Project ' || folder.project_id
         JOIN asset_fabric_catalog_entries AS entry ON entry.scope_id = scope.id AND entry.removed_at IS NULL
         JOIN asset_fabric_objects AS asset ON asset.id = entry.asset_id AND asset.shape = 'file'
         JOIN asset_fabric_versions AS version ON version.id = entry.pinned_version_id
         WHERE folder.project_id = coalesce(?, folder.project_id)
           AND NOT EXISTS (SELECT 1 FROM project_artifact_deliveries AS delivery
                           WHERE delivery.version_id = entry.pinned_version_id
                             AND delivery.project_id = folder.project_id)
           AND entry.pinned_version_id NOT IN (
             SELECT item_json ->> '$.assetRef.versionId' AS made
             FROM artifact_versions JOIN sessions ON sessions.id = session_id
             WHERE json_valid(item_json) AND made IS NOT NULL)
         ORDER BY entry.rowid`,
      )
      .all(projectId ?? null)
      .map(({ sessionId, contentHash, places, ...material }) => ({
        ...material,
        ...optionalText('sessionId', sessionId),
        ...optionalText('contentHash', contentHash),
        places: JSON.parse(places) as string[],
      }));
  }
}
