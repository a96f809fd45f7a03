import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import {
  activeProjectKey,
  activeSessionKey,
  activeSessionKeyOf,
  activeVevaviKey,
} from '../conversation/session-selection.js';
import { isPlainSession } from './sqlite-conditions.js';
import { SQLiteStatements } from './sqlite-statements.js';
import type {
  WorkspaceDeletionRepository,
  WorkspaceProjectDeletionInspection,
  WorkspaceVevaviDeletionInspection,
} from './workspace-deletion.js';

/**
 * The order of the statements is that of the schema: it removes no node that has revisions, no node that a session is
 * about, and no project that has sessions. All else goes by cascade.
 */
export class SQLiteWorkspaceDeletionRepository implements WorkspaceDeletionRepository {
  readonly #sql: SQLiteStatements;

  constructor(database: SQLiteConnection) {
    this.#sql = new SQLiteStatements(database);
  }

  inspectProject(projectId: string): (WorkspaceProjectDeletionInspection & { vevaviIds: string[] }) | undefined {
    const projectName = this.#sql.value('SELECT name FROM projects WHERE id = ?', projectId);
    if (projectName === undefined) return undefined;
    const directory = this.#projectRoot(projectId);
    return {
      projectId,
      projectName,
      ...(directory !== undefined && { directory }),
      vevaviIds: this.#sql.values('SELECT id FROM canvases WHERE project_id = ? ORDER BY id', projectId),
      sessionIds: this.#sql.values('SELECT id FROM sessions WHERE project_id = ? ORDER BY id', projectId),
    };
  }

  inspectVevavi(vevaviId: string): WorkspaceVevaviDeletionInspection | undefined {
    const projectId = this.#sql.value('SELECT project_id FROM canvases WHERE id = ?', vevaviId);
    if (projectId === undefined) return undefined;
    const projectRoot = this.#projectRoot(projectId);
    const sessionIds = this.#sql.values('SELECT id FROM sessions WHERE vevavi_id = ? ORDER BY id', vevaviId);
    const selected = this.#sql.values(
      'SELECT value FROM metadata WHERE key IN (?, ?)',
      activeVevaviKey,
      activeSessionKey,
    );
    return {
      projectId,
      ...(projectRoot !== undefined && { projectRoot }),
      sessionIds,
      deletingActiveVevavi: selected.some((id) => id === vevaviId || sessionIds.includes(id)),
    };
  }

  deleteVevaviData(
    vevaviId: string,
    { projectId, deletingActiveVevavi }: WorkspaceVevaviDeletionInspection,
  ): string | undefined {
    this.#sql.change(
      'DELETE FROM node_revisions WHERE node_id IN (SELECT id FROM vevavi_nodes WHERE vevavi_id = ?)',
      vevaviId,
    );
    this.#sql.change('DELETE FROM sessions WHERE vevavi_id = ?', vevaviId);
    this.#sql.change('DELETE FROM canvases WHERE id = ?', vevaviId);
    this.#clearSelection(activeSessionKeyOf(vevaviId));
    if (!deletingActiveVevavi) return undefined;
    // One that has no conversation of its own cannot be opened.
    const next = this.#sql.value(
      `SELECT id FROM canvases WHERE archived_at IS NULL
         AND EXISTS (SELECT 1 FROM sessions WHERE vevavi_id = canvases.id AND ${isPlainSession})
       ORDER BY project_id = ? DESC, updated_at DESC LIMIT 1`,
      projectId,
    );
    if (next === undefined) {
      this.#clearSelection(activeSessionKey, activeVevaviKey);
      this.#sql.change('INSERT OR REPLACE INTO metadata (key, value) VALUES (?, ?)', activeProjectKey, projectId);
    }
    return next;
  }

  deleteProjectData(projectId: string): string | undefined {
    this.#sql.change(
      `DELETE FROM node_revisions WHERE node_id IN (
         SELECT vevavi_nodes.id FROM vevavi_nodes JOIN canvases ON canvases.id = vevavi_id WHERE project_id = ?)`,
      projectId,
    );
    this.#sql.change('DELETE FROM sessions WHERE project_id = ?', projectId);
    this.#sql.change('DELETE FROM projects WHERE id = ?', projectId);
    const next = this.#sql.value(
      `SELECT sessions.id FROM sessions JOIN canvases ON canvases.id = vevavi_id
       WHERE archived_at IS NULL ORDER BY sessions.updated_at DESC LIMIT 1`,
    );
    if (next === undefined) this.#clearSelection(activeSessionKey, activeVevaviKey, activeProjectKey);
    return next;
  }

  #projectRoot(projectId: string): string | undefined {
    return this.#sql.value('SELECT canonical_path FROM project_folder_bindings WHERE project_id = ?', projectId);
  }

  #clearSelection(...keys: string[]): void {
    for (const key of keys) this.#sql.change('DELETE FROM metadata WHERE key = ?', key);
  }
}
