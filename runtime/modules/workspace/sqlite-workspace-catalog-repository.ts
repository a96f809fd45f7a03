/*
 * Answers from SQLite which projects, canvases, sessions and folder bindings a workspace has and
 * which of them to open, and writes their names, pins, archive marks and times. The methods pass
 * their SQL to one `SQLiteStatements`, and the class keeps no result itself, so an answer holds
 * for the moment of the call. Times come from the caller as strings. Moving the folder of a
 * project is the one change that opens a transaction here, because stored paths are rewritten
 * along with the binding; other methods leave grouping to their caller.
 */
import { resolve } from 'node:path';
import { type SQLiteConnection, withImmediateTransaction } from '../../infrastructure/sqlite/connection.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
import { withoutPackageNews } from '../../infrastructure/sqlite/without-package-news.js';
import type { SessionActivationResult } from '../conversation/session-records.js';
import type { SessionActivationRecord } from '../conversation/session-selection.js';
import { isPlainSession, vevaviHasActiveTask } from './sqlite-conditions.js';
import { rewriteProjectRoot } from './sqlite-stored-vevavi-paths.js';
import type {
  ProjectFolderInsert,
  ProjectInsert,
  VevaviInsert,
  WorkspaceCatalogRepository,
} from './workspace-catalog-repository.js';

export class SQLiteWorkspaceCatalogRepository implements WorkspaceCatalogRepository {
  readonly #database: SQLiteConnection;
  readonly #sql: SQLiteStatements;

  constructor(database: SQLiteConnection) {
    this.#database = database;
    this.#sql = new SQLiteStatements(database);
  }

  getMetadata(key: string): string | undefined {
    return this.#sql.value('SELECT value FROM metadata WHERE key = ?', key);
  }

  setMetadata(key: string, value: string): void {
    this.#sql.change(
      'INSERT INTO metadata (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
      key,
      value,
    );
  }

  /**
   * Takes the id of a session or of a canvas. The canvases are asked only when no session gives an
   * answer, and neither query looks at `archived_at`, so an archived canvas is resolved as well.
   */
  resolveVevaviId(sessionOrVevaviId: string): string | undefined {
    return (
      this.#sql.value('SELECT vevavi_id FROM sessions WHERE id = ?', sessionOrVevaviId) ??
      this.#sql.value('SELECT id FROM canvases WHERE id = ?', sessionOrVevaviId)
    );
  }

  /**
   * The inner join leaves out a session without a canvas, and the condition one whose canvas is
   * archived; both look the same to the caller as an unknown id.
   */
  getSessionActivation(sessionId: string): SessionActivationRecord | undefined {
    const row = this.#sql.row<SessionActivationResult & { scope: string; agentDefinitionId: string }>(
      `SELECT sessions.id AS sessionId, sessions.project_id AS projectId, vevavi_id AS vevaviId, scope,
         agent_definition_id AS agentDefinitionId
       FROM sessions JOIN canvases ON canvases.id = vevavi_id WHERE sessions.id = ? AND archived_at IS NULL`,
      sessionId,
    );
    if (!row) return undefined;
    // `scope` is taken out here so that the result carries only the flag derived from it.
    const { scope, ...session } = row;
    return { ...session, isVevaviSession: scope === 'vevavi' };
  }

  /**
   * Has three outcomes: undefined for an unknown or archived canvas, the project alone when the
   * canvas has no plain session, and otherwise both ids.
   */
  getVevaviActivation(
    vevaviId: string,
    preferredSessionId?: string,
  ): { projectId: string; sessionId?: string } | undefined {
    const projectId = this.#sql.value('SELECT project_id FROM canvases WHERE id = ? AND archived_at IS NULL', vevaviId);
    if (projectId === undefined) return undefined;
    // `id IS ?` is 1 for the preferred session and 0 for the others, so it comes first even if
    // another is newer. Without a preference null is bound, the term is 0 for each row, and the
    // latest `updated_at` decides, then the highest rowid. A preferred session of another canvas,
    // or one that is not plain, fails the WHERE and is passed over.
    const sessionId = this.#sql.value(
      `SELECT id FROM sessions WHERE vevavi_id = ? AND ${isPlainSession}
       ORDER BY id IS ? DESC, updated_at DESC, rowid DESC LIMIT 1`,
      vevaviId,
      preferredSessionId ?? null,
    );
    // Spreading `false` adds nothing, so the `sessionId` key is absent rather than present with
    // undefined.
    return { projectId, ...(sessionId !== undefined && { sessionId }) };
  }

  /**
   * The path must equal the stored one exactly. A project needs a canvas that is not archived and
   * has a session to be found; plain sessions sort first but are not required, so another kind is
   * returned when there is nothing better.
   */
  findWorkspaceByFolderPath(path: string): SessionActivationResult | undefined {
    return this.#sql.row(
      `SELECT canvases.project_id AS projectId, canvases.id AS vevaviId, sessions.id AS sessionId
       FROM project_folder_bindings JOIN canvases USING (project_id) JOIN sessions ON sessions.vevavi_id = canvases.id
       WHERE canonical_path = ? AND archived_at IS NULL
       ORDER BY ${isPlainSession} DESC, canvases.updated_at DESC, sessions.updated_at DESC
       LIMIT 1`,
      path,
    );
  }

  /**
   * Finds the project by its binding alone, also where `findWorkspaceByFolderPath` gives nothing
   * because there is no session to open.
   */
  findProjectIdByFolderPath(path: string): string | undefined {
    return this.#sql.value('SELECT project_id FROM project_folder_bindings WHERE canonical_path = ?', path);
  }

  /**
   * The ids may be of projects, canvases and sessions mixed. They travel as one JSON array, so
   * their number does not change the statement. UNION drops duplicates: for `p1` and a canvas `c1`
   * within it, the result is `p1` once. Ids that match nothing disappear.
   */
  findProjectsOf(ids: readonly string[]): string[] {
    return this.#sql.values(
      `WITH named AS (SELECT value AS id FROM json_each(?))
       SELECT id FROM projects WHERE id IN named
       UNION SELECT project_id FROM canvases WHERE id IN named
       UNION SELECT project_id FROM sessions WHERE id IN named AND project_id IS NOT NULL`,
      JSON.stringify(ids),
    );
  }

  listProjectsAtWork(): string[] {
    return this.#sql.values(`SELECT DISTINCT project_id FROM canvases WHERE ${vevaviHasActiveTask()}`);
  }

  /**
   * The WHERE clause and its bound value depend on the same test and must stay in step, or the
   * number of parameters no longer fits. The rowid settles the order of bindings created at the
   * same time.
   */
  listProjectFolders(projectId?: string): { projectId: string; path: string; name: string }[] {
    return this.#sql.rows(
      `SELECT project_id AS projectId, canonical_path AS path, projects.name
       FROM project_folder_bindings JOIN projects ON projects.id = project_id
       ${projectId === undefined ? '' : 'WHERE project_id = ?'}
       ORDER BY project_folder_bindings.created_at, project_folder_bindings.rowid`,
      ...(projectId === undefined ? [] : [projectId]),
    );
  }

  /**
   * Undefined stands for a project without a folder binding and for an unknown project alike.
   */
  getProjectRoot(projectId: string): string | undefined {
    return this.#sql.value('SELECT canonical_path FROM project_folder_bindings WHERE project_id = ?', projectId);
  }

  projectHasFolder(projectId: string): boolean {
    return this.getProjectRoot(projectId) !== undefined;
  }

  /**
   * A conflict with an existing row raises nothing and leaves that row as it is, so the boolean is
   * the caller's only sign of it.
   */
  insertProjectFolder({ id, projectId, path, name, createdAt }: ProjectFolderInsert): boolean {
    return this.#sql.change(
      `INSERT INTO project_folder_bindings (id, project_id, canonical_path, display_name, created_at, verified_at)
       VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
      id,
      projectId,
      path,
      name,
      createdAt,
      createdAt,
    );
  }

  moveProjectFolder(projectId: string, path: string, timestamp: string): void {
    // The new binding and the rewritten paths are committed together; if the rewriting throws, the
    // project keeps its earlier folder.
    withImmediateTransaction(this.#database, () => {
      // Has to be read before the update, which overwrites it.
      const earlier = this.getProjectRoot(projectId);
      // Runs before the comparison below, so another spelling of the same folder, such as one with
      // a trailing slash, is still stored.
      this.#sql.change('UPDATE project_folder_bindings SET canonical_path = ? WHERE project_id = ?', path, projectId);
      // With no earlier binding the update has matched no row, and with the same resolved folder
      // the stored paths remain right.
      if (earlier === undefined || resolve(earlier) === resolve(path)) return;
      const [sourceRoot, targetRoot] = [resolve(earlier), resolve(path)];
      // The update has already run, so the moved project is listed under its new folder and does
      // not count against itself. If A moves from `/work` to `/new` while B is bound to `/work`,
      // the list still holds `/work` and the result is false.
      const isAlone = this.listProjectFolders().every((other) => resolve(other.path) !== sourceRoot);
      // A package names no place outside its folder. Counted as a change, the move would stand against those of a colleague.
      withoutPackageNews(this.#database, projectId, () =>
        rewriteProjectRoot(this.#sql, { projectId, sourceRoot, targetRoot, timestamp, isAlone }),
      );
    });
  }

  projectExists(projectId: string): boolean {
    return this.#sql.exists('SELECT 1 FROM projects WHERE id = ?', projectId);
  }

  projectHasVevavi(projectId: string): boolean {
    return this.#sql.exists('SELECT 1 FROM canvases WHERE project_id = ?', projectId);
  }

  insertProject({ id, name, createdAt }: ProjectInsert): void {
    insertRow(this.#database, 'projects', { id, name, created_at: createdAt, updated_at: createdAt });
  }

  renameProject(projectId: string, name: string, timestamp: string): boolean {
    return this.#sql.change('UPDATE projects SET name = ?, updated_at = ? WHERE id = ?', name, timestamp, projectId);
  }

  touchProject(projectId: string, timestamp: string): void {
    this.#sql.change('UPDATE projects SET updated_at = ? WHERE id = ?', timestamp, projectId);
  }

  vevaviExists(vevaviId: string): boolean {
    return this.#sql.exists('SELECT 1 FROM canvases WHERE id = ?', vevaviId);
  }

  /**
   * Sees archived canvases too, unlike the lookups for activation; undefined means that there is
   * no such row.
   */
  getVevaviLifecycle(vevaviId: string): { projectId: string; archived: boolean } | undefined {
    const row = this.#sql.row<{ projectId: string; archivedAt: string | null }>(
      'SELECT project_id AS projectId, archived_at AS archivedAt FROM canvases WHERE id = ?',
      vevaviId,
    );
    return row && { projectId: row.projectId, archived: row.archivedAt !== null };
  }

  /**
   * Pinned canvases come first, the latest pin at the top; the others follow by their last update.
   */
  listActiveVevaviIds(): string[] {
    return this.#sql.values(
      'SELECT id FROM canvases WHERE archived_at IS NULL ORDER BY pinned_at DESC NULLS LAST, updated_at DESC',
    );
  }

  /**
   * Archived canvases are included, while those that have no directory yet are skipped.
   */
  listProjectDirectories(projectId: string): string[] {
    return this.#sql.values(
      'SELECT directory_path FROM canvases WHERE project_id = ? AND directory_path IS NOT NULL',
      projectId,
    );
  }

  /**
   * Sets no directory. Until `setVevaviDirectory` has run, `listProjectDirectories` does not
   * report the canvas.
   */
  insertVevavi({ id, projectId, title, createdAt }: VevaviInsert): void {
    const times = { created_at: createdAt, updated_at: createdAt };
    insertRow(this.#database, 'canvases', { id, project_id: projectId, title, ...times });
  }

  setVevaviDirectory(vevaviId: string, directory: string): void {
    this.#sql.change('UPDATE canvases SET directory_path = ? WHERE id = ?', directory, vevaviId);
  }

  renameVevavi(vevaviId: string, title: string, timestamp: string): boolean {
    return this.#sql.change(
      'UPDATE canvases SET title = ?, updated_at = ? WHERE id = ? AND archived_at IS NULL',
      title,
      timestamp,
      vevaviId,
    );
  }

  /**
   * A null `pinnedAt` takes the pin away. Either way `updated_at` moves, and an archived canvas is
   * left unchanged.
   */
  setVevaviPinned(vevaviId: string, pinnedAt: string | null, timestamp: string): boolean {
    return this.#sql.change(
      'UPDATE canvases SET pinned_at = ?, updated_at = ? WHERE id = ? AND archived_at IS NULL',
      pinnedAt,
      timestamp,
      vevaviId,
    );
  }

  /**
   * A date archives the canvas and clears its pin; null restores it and leaves `pinned_at` alone.
   * As archiving has already cleared the pin and `setVevaviPinned` skips archived canvases, a
   * restored canvas comes back unpinned. `archivedAt` is bound twice, once for the test and once
   * for the column.
   */
  setVevaviArchived(vevaviId: string, archivedAt: string | null, timestamp: string): void {
    this.#sql.change(
      `UPDATE canvases SET pinned_at = iif(? IS NULL, pinned_at, NULL), archived_at = ?, updated_at = ? WHERE id = ?`,
      archivedAt,
      archivedAt,
      timestamp,
      vevaviId,
    );
  }

  /**
   * The project is looked up through the canvas, so an unknown canvas id changes neither table.
   */
  touchVevaviAndProject(vevaviId: string, timestamp: string): void {
    this.#sql.change('UPDATE canvases SET updated_at = ? WHERE id = ?', timestamp, vevaviId);
    this.#sql.change(
      'UPDATE projects SET updated_at = ? WHERE id = (SELECT project_id FROM canvases WHERE id = ?)',
      timestamp,
      vevaviId,
    );
  }

  sessionBelongsToVevavi(sessionId: string, vevaviId: string): boolean {
    return this.#sql.exists('SELECT 1 FROM sessions WHERE id = ? AND vevavi_id = ?', sessionId, vevaviId);
  }

  hasActiveVevaviTask(vevaviId: string): boolean {
    return this.#sql.exists(`SELECT 1 FROM canvases WHERE id = ? AND ${vevaviHasActiveTask()}`, vevaviId);
  }
}
