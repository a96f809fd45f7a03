import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import type { WorkspaceProjectionReconciliationRepository } from './project-package-projection.js';

export class SQLiteWorkspaceProjectionReconciliationRepository implements WorkspaceProjectionReconciliationRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  listProjectsWithFolders(): { projectId: string; vevaviIds: string[] }[] {
    return this.#database
      .prepare<[], { projectId: string; vevaviIds: string }>(
        `SELECT project_id AS projectId, json_group_array(canvases.id) AS vevaviIds
         FROM canvases JOIN project_folder_bindings USING (project_id)
         GROUP BY project_id ORDER BY min(canvases.rowid)`,
      )
      .all()
      .map(({ projectId, vevaviIds }) => ({ projectId, vevaviIds: JSON.parse(vevaviIds) as string[] }));
  }
}
