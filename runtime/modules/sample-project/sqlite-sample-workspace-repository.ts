import { lstatSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { vevaviManifestFileName } from '../../project-folder/portable-manifests.js';

export class SQLiteSampleWorkspaceRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  hasSessions(): boolean {
    return this.#database.prepare('SELECT 1 FROM sessions LIMIT 1').get() !== undefined;
  }

  /**
   * Changes with whatever a user does in the project: with its canvases, conversations or files, but not by looking at
   * it. Nothing while its folder is away.
   */
  readProjectState(projectId: string): string | undefined {
    const row = this.#database
      .prepare<[string], { path: string; rows: string }>(`
        SELECT canonical_path AS path, json_array(
          name, canonical_path,
          (SELECT json_group_array(json_array(id, title, archived_at, pinned_at, document_revision))
           FROM canvases WHERE project_id = projects.id),
          (SELECT count(*) FROM messages JOIN sessions ON sessions.id = session_id WHERE project_id = projects.id),
          (SELECT count(*) FROM agent_runs WHERE owner_project_id = projects.id)
        ) AS rows
        FROM projects JOIN project_folder_bindings ON project_folder_bindings.project_id = projects.id
        WHERE projects.id = ?`)
      .get(projectId);
    const files = row && listFiles(row.path);
    return files && sha256Hex(JSON.stringify([row.rows, files]));
  }
}

/** Without what the application itself writes there. */
function listFiles(folder: string): unknown[] | undefined {
  try {
    return readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .filter((name) => !name.startsWith('.ambrel') && !name.endsWith(vevaviManifestFileName))
      .sort()
      .map((name) => {
        const status = lstatSync(join(folder, name));
        return status.isDirectory() ? name : [name, status.size, status.mtimeMs];
      });
  } catch {
    return undefined;
  }
}
