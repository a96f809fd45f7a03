/*
 * Reads a project together with the folder bound to it, by its own id or by way of a session,
 * which is first resolved to its project id.
 */
import type { ProjectFolder } from '../../../shared/contracts/workspace.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
import type { ProjectWorkspace } from './project-workspace.js';
import type { ProjectWorkspaceReadRepository } from './project-workspace-repositories.js';

export class SQLiteProjectWorkspaceReadRepository implements ProjectWorkspaceReadRepository {
  readonly #sql: SQLiteStatements;

  constructor(database: SQLiteConnection) {
    this.#sql = new SQLiteStatements(database);
  }

  findBySessionId(sessionId: string): ProjectWorkspace | undefined {
    const projectId = this.#sql.value('SELECT project_id FROM sessions WHERE id = ?', sessionId);
    // A session with NULL as its project passes this check, but then `id = NULL` matches no row,
    // so the result is undefined all the same.
    return projectId === undefined ? undefined : this.findByProjectId(projectId);
  }

  findByProjectId(projectId: string): ProjectWorkspace | undefined {
    const project = this.#sql.row<ProjectWorkspace>('SELECT id, name FROM projects WHERE id = ?', projectId);
    const folder = this.#sql.row<ProjectFolder>(
      `SELECT id, display_name AS name, canonical_path AS path, created_at AS addedAt
       FROM project_folder_bindings WHERE project_id = ?`,
      projectId,
    );
    // Without a binding the project comes back with no `folder` key. A binding without its project
    // gives undefined.
    return project && { ...project, ...(folder && { folder }) };
  }
}
