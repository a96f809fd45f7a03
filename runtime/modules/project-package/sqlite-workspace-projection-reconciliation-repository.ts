/*
 * Reads from SQLite which projects have a bound folder and which canvases belong to each, so that
 * a reconciliation can go through them folder by folder.
 */
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import type { WorkspaceProjectionReconciliationRepository } from './project-package-projection.js';

export class SQLiteWorkspaceProjectionReconciliationRepository implements WorkspaceProjectionReconciliationRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  /**
   * The left join keeps a folder without canvases, and the filter makes its list `[]` instead of
   * `[null]`. Such projects come first, since SQLite sorts a NULL minimum before numbers.
   */
  listProjectsWithFolders(projectId?: string): { projectId: string; projectRoot: string; vevaviIds: string[] }[] {
    return this.#database
      .prepare<string[], { projectId: string; projectRoot: string; vevaviIds: string }>(
        `SELECT folder.project_id AS projectId, canonical_path AS projectRoot,
           json_group_array(canvases.id) FILTER (WHERE canvases.id IS NOT NULL) AS vevaviIds
         FROM project_folder_bindings AS folder LEFT JOIN canvases USING (project_id)
         ${projectId === undefined ? '' : 'WHERE folder.project_id = ?'}
         GROUP BY folder.project_id ORDER BY min(canvases.rowid)`,
      )
      .all(...(projectId === undefined ? [] : [projectId]))
      .map((project) => ({ ...project, vevaviIds: JSON.parse(project.vevaviIds) as string[] }));
  }
}
