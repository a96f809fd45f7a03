import { lstatSync, readdirSync, type Stats } from 'node:fs';
import { join, normalize } from 'node:path';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { inspectRuntimeAssetFile } from '../../project-folder/asset-file-guards.js';
import { vevaviManifestFileName } from '../../project-folder/portable-manifests.js';

export interface SampleAssetFile {
  sessionId: string;
  versionId: string;
  path: string;
}

export class SQLiteSampleWorkspaceRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  hasSessions(): boolean {
    return this.#database.prepare('SELECT 1 FROM sessions LIMIT 1').get() !== undefined;
  }

  /** The oldest of the name, with its folder if it has one. */
  findProjectByName(name: string): { projectId: string; folder: string | null } | undefined {
    return this.#database
      .prepare<[string], { projectId: string; folder: string | null }>(
        `SELECT projects.id AS projectId, canonical_path AS folder
         FROM projects LEFT JOIN project_folder_bindings ON project_id = projects.id
         WHERE name = ? ORDER BY projects.rowid LIMIT 1`,
      )
      .get(name);
  }

  /**
   * Changes with whatever a user does in the project: with its canvases, conversations, materials or files, but not by
   * looking at it. Nothing while its folder is away.
   */
  readProjectState(projectId: string): string | undefined {
    const row = this.#database
      .prepare<[string], { folder: string | null; rows: string }>(`
        SELECT canonical_path AS folder, json_array(
          name, canonical_path,
          (SELECT json_group_array(json_array(id, title, archived_at, pinned_at, document_revision))
           FROM canvases WHERE project_id = projects.id),
          (SELECT count(*) FROM messages JOIN sessions ON sessions.id = session_id WHERE project_id = projects.id),
          (SELECT count(*) FROM agent_runs WHERE owner_project_id = projects.id)
        ) AS rows
        FROM projects LEFT JOIN project_folder_bindings ON project_folder_bindings.project_id = projects.id
        WHERE projects.id = ?`)
      .get(projectId);
    const files = row && (row.folder === null ? [] : describeFiles(row.folder));
    return files && sha256Hex(JSON.stringify([row.rows, files, ...this.#listMarkedMaterials(projectId)]));
  }

  /** Stars, collections and what was removed. None in a new sample, whose state is the same as before they counted. */
  #listMarkedMaterials(projectId: string): string[] {
    return this.#database
      .prepare<[{ projectId: string }], string>(`
        WITH library AS (SELECT id FROM asset_fabric_scopes WHERE kind = 'project' AND name = 'Project ' || @projectId)
        SELECT json_array(asset_id, favorite, removed_at IS NULL) AS mark FROM asset_fabric_catalog_entries
        WHERE scope_id IN library AND (favorite = 1 OR removed_at IS NOT NULL)
        UNION ALL SELECT json_array(name, (
          SELECT json_group_array(asset_id) FROM asset_fabric_folder_members WHERE folder_id = asset_fabric_folders.id
        )) FROM asset_fabric_folders WHERE scope_id IN library ORDER BY mark`)
      .pluck()
      .all({ projectId });
  }

  listSessionIds(projectId: string): string[] {
    return this.#database
      .prepare<[string], string>('SELECT id FROM sessions WHERE project_id = ?')
      .pluck()
      .all(projectId);
  }

  /** Versions of files outlive their conversation, and hold its id: no other could have it. */
  releaseSessionIds(sessionIds: readonly string[]): void {
    this.#database
      .prepare(
        `UPDATE artifact_versions SET session_id = session_id || ' (replaced)'
         WHERE session_id IN (SELECT value FROM json_each(?))`,
      )
      .run(JSON.stringify(sessionIds));
  }

  /** Judges a project of which nobody has noted how it was when it was new. In doubt, the user has worked in it. */
  isAsMade(projectId: string, folder: string | null): boolean {
    const hasChanged = this.#database
      .prepare<[{ projectId: string }], number>(`
        SELECT EXISTS (SELECT 1 FROM projects
            WHERE id = @projectId AND julianday(updated_at) - julianday(created_at) > 1.0 / (24 * 60))
          OR EXISTS (SELECT 1 FROM canvases WHERE project_id = @projectId
            AND (document_revision > 0 OR archived_at IS NOT NULL OR pinned_at IS NOT NULL))
          OR EXISTS (SELECT 1 FROM vevavi_revisions JOIN canvases ON canvases.id = vevavi_id
            WHERE project_id = @projectId)
          OR EXISTS (SELECT 1 FROM messages JOIN sessions ON sessions.id = session_id
            WHERE project_id = @projectId AND role = 'user')`)
      .pluck()
      .get({ projectId });
    return hasChanged === 0 && (folder === null || this.#holdsOwnFilesOnly(projectId, folder));
  }

  #holdsOwnFilesOnly(projectId: string, folder: string): boolean {
    const files = this.#database
      .prepare<[{ projectId: string }], { path: string; contentHash: string | null }>(`
        SELECT directory_path || '/' || file_path AS path, content_hash AS contentHash
        FROM vevavi_nodes JOIN canvases ON canvases.id = vevavi_id
        JOIN node_revisions ON node_revisions.id = current_revision_id
        WHERE project_id = @projectId AND file_path IS NOT NULL
        UNION ALL SELECT relative_path, content_hash FROM project_artifact_deliveries WHERE project_id = @projectId`)
      .all({ projectId });
    const hashes = new Map(files.map(({ path, contentHash }) => [normalize(path), contentHash]));
    return !!listEntries(folder)?.every(
      ([name, isFolder]) => isFolder || hashes.get(name) === contentHashOf(join(folder, name)),
    );
  }

  /** The files from which the cards of the project were read last. */
  listAssetReplicaCandidates(projectId: string): SampleAssetFile[] {
    return this.#database
      .prepare<[string], SampleAssetFile>(`
        SELECT DISTINCT session_id AS sessionId, item.value ->> '$.assetRef.versionId' AS versionId,
          item_json ->> '$.localPath' AS path
        FROM canvases JOIN vevavi_nodes AS node ON node.vevavi_id = canvases.id
        JOIN json_each(iif(json_valid(node.data_json), node.data_json, '{}'), '$.items') AS item
        JOIN artifact_versions ON item_id = item.value ->> '$.id' AND json_valid(item_json)
        WHERE project_id = ? AND node.trashed_at IS NULL AND node.file_path IS NOT NULL
          AND item.value ->> '$.assetRef.shape' = 'file' AND json_type(item_json, '$.localPath') = 'text'
          AND item_json ->> '$.assetRef.versionId' = item.value ->> '$.assetRef.versionId'`)
      .all(projectId);
  }
}

function describeFiles(folder: string): unknown[] | undefined {
  return listEntries(folder)?.map(([name, isFolder, { size, mtimeMs }]) => (isFolder ? name : [name, size, mtimeMs]));
}

/** The entries of the folder without what the application itself writes there. Nothing when it cannot be read. */
function listEntries(folder: string): [name: string, isFolder: boolean, status: Stats][] | undefined {
  try {
    return readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .filter((name) => !name.startsWith('.ambrel') && !name.endsWith(vevaviManifestFileName))
      .sort()
      .map((name) => {
        const status = lstatSync(join(folder, name));
        return [name, status.isDirectory(), status];
      });
  } catch {
    return undefined;
  }
}

function contentHashOf(path: string): string | undefined {
  try {
    return inspectRuntimeAssetFile(path).contentHash;
  } catch {
    // A link or pipe, or a file that nobody may read.
    return undefined;
  }
}
