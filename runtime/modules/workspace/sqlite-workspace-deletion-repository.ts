/*
 * Removes the rows of a canvas or of a whole project and finds out what can be opened afterwards.
 * An inspection comes first: it collects the sessions and the folder and notes whether the canvas
 * is the active one, which can no longer be read once the rows are gone. The deletions then return
 * the id to go on with, a canvas in one case and a session in the other, or clear the stored
 * selection when none is left. No transaction is opened here, so a caller that needs all or
 * nothing has to provide it.
 */
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
import { withForwardSlashes } from '../../project-folder/project-paths.js';
import {
  activeProjectKey,
  activeSessionKey,
  activeSessionKeyOf,
  activeVevaviKey,
  activeVevaviKeyOf,
} from '../conversation/session-selection.js';
import type { VevaviWorkspace } from './project-workspace.js';
import { isPlainSession } from './sqlite-conditions.js';
import { rewriteVevaviReplicas } from './sqlite-stored-vevavi-paths.js';
import { SQLiteWorkspaceCatalogRepository } from './sqlite-workspace-catalog-repository.js';
import type { WorkspaceCatalogRepository } from './workspace-catalog-repository.js';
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
  readonly #catalog: WorkspaceCatalogRepository;

  constructor(database: SQLiteConnection) {
    this.#sql = new SQLiteStatements(database);
    this.#catalog = new SQLiteWorkspaceCatalogRepository(database);
  }

  /**
   * Also returns the ids of the canvases, archived ones included, beyond what the inspection type
   * asks for.
   */
  inspectProject(projectId: string): (WorkspaceProjectDeletionInspection & { vevaviIds: string[] }) | undefined {
    const projectName = this.#sql.value('SELECT name FROM projects WHERE id = ?', projectId);
    if (projectName === undefined) return undefined;
    const directory = this.#catalog.getProjectRoot(projectId);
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
    const projectRoot = this.#catalog.getProjectRoot(projectId);
    const sessionIds = this.#sql.values('SELECT id FROM sessions WHERE vevavi_id = ? ORDER BY id', vevaviId);
    // The canvas counts as active if it is stored as such, or if the stored active session is one
    // of its own. Either entry alone is enough.
    return {
      projectId,
      ...(projectRoot !== undefined && { projectRoot }),
      sessionIds,
      deletingActiveVevavi:
        this.#catalog.getMetadata(activeVevaviKey) === vevaviId ||
        sessionIds.includes(this.#catalog.getMetadata(activeSessionKey) ?? ''),
    };
  }

  /**
   * The inspection must have been made before this call. Undefined can mean that the selection may
   * stay, or that nothing is left to open; in the second case the stored selection has been
   * cleared.
   */
  deleteVevaviData(
    vevaviId: string,
    { projectId, deletingActiveVevavi }: WorkspaceVevaviDeletionInspection,
  ): string | undefined {
    // The revisions are found through their nodes, so this has to run while the nodes still exist.
    this.#sql.change(
      'DELETE FROM node_revisions WHERE node_id IN (SELECT id FROM vevavi_nodes WHERE vevavi_id = ?)',
      vevaviId,
    );
    this.#sql.change('DELETE FROM sessions WHERE vevavi_id = ?', vevaviId);
    this.#sql.change('DELETE FROM canvases WHERE id = ?', vevaviId);
    // This entry is tied to the canvas only by the text of its key, so no cascade would remove it.
    this.#clearSelection(activeSessionKeyOf(vevaviId));
    if (!deletingActiveVevavi) return undefined;
    // A canvas that has no conversation of its own cannot be opened.
    const next = this.#sql.value(
      `SELECT id FROM canvases WHERE archived_at IS NULL
         AND EXISTS (SELECT 1 FROM sessions WHERE vevavi_id = canvases.id AND ${isPlainSession})
       ORDER BY project_id = ? DESC, updated_at DESC LIMIT 1`,
      projectId,
    );
    // The project outlives its last canvas that can be opened and stays selected, with neither a
    // canvas nor a session.
    if (next === undefined) {
      this.#clearSelection(activeSessionKey, activeVevaviKey);
      this.#catalog.setMetadata(activeProjectKey, projectId);
    }
    // The active keys still name the deleted canvas at this point, so the caller has to select the
    // returned one.
    return next;
  }

  moveVevaviFiles(
    { projectId, projectRoot, directory }: VevaviWorkspace,
    targetDirectory: string,
    timestamp: string,
  ): void {
    // Only the source goes through `withForwardSlashes`; the target is passed on as given.
    const sourceDirectory = withForwardSlashes(directory);
    rewriteVevaviReplicas(this.#sql, { projectId, projectRoot, sourceDirectory, targetDirectory, timestamp });
  }

  /**
   * Returns a session id, not a canvas id as `deleteVevaviData` does. The canvases need no
   * statement of their own, since they go with the project.
   */
  deleteProjectData(projectId: string): string | undefined {
    this.#sql.change(
      `DELETE FROM node_revisions WHERE node_id IN (
         SELECT vevavi_nodes.id FROM vevavi_nodes JOIN canvases ON canvases.id = vevavi_id WHERE project_id = ?)`,
      projectId,
    );
    this.#sql.change('DELETE FROM sessions WHERE project_id = ?', projectId);
    this.#sql.change('DELETE FROM projects WHERE id = ?', projectId);
    this.#clearSelection(activeVevaviKeyOf(projectId));
    // On the next canvas, a conversation about a card or in the material library would look like its own.
    const next = this.#sql.value(
      `SELECT sessions.id FROM sessions JOIN canvases ON canvases.id = vevavi_id
       WHERE archived_at IS NULL ORDER BY ${isPlainSession} DESC, sessions.updated_at DESC LIMIT 1`,
    );
    // Here the project key goes too, because the project itself no longer exists.
    if (next === undefined) this.#clearSelection(activeSessionKey, activeVevaviKey, activeProjectKey);
    return next;
  }

  /**
   * A key that is not stored is no error; the DELETE then matches no row.
   */
  #clearSelection(...keys: string[]): void {
    for (const key of keys) this.#sql.change('DELETE FROM metadata WHERE key = ?', key);
  }
}
