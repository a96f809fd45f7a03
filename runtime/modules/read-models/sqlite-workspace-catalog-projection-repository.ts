/*
 * Reads the lists of projects, active canvases and archived canvases that make up the workspace
 * catalog. Each list is held by an IncrementalList, whose reader here can fetch all rows or only
 * those of given owners, and gives each entry an owner, a rank and a last key for its order.
 * Results that were paid for come from outside the database, so loading compares them with the
 * previous ones itself and names the canvases concerned to the list of canvases.
 */
import type { VevaviSummary } from '../../../shared/contracts/vevavi.js';
import type { ProjectFolder, ProjectSummary, SessionStatus } from '../../../shared/contracts/workspace.js';
import { haveSameJson } from '../../../shared/replica/lay-over.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { optionalText } from '../../infrastructure/sqlite/optional-text.js';
import { preparedStatement } from '../../infrastructure/sqlite/prepared-statement.js';
import { mapVevaviSummary, type SQLiteRow } from '../../infrastructure/sqlite/record-mappers.js';
import { activeSessionKeyOf, activeVevaviKeyOf } from '../conversation/session-selection.js';
import { IncrementalList, type ListedEntry } from './incremental-list.js';
import type { WorkspaceCatalog, WorkspaceCatalogProjectionRepository } from './projection-repositories.js';
import { countedNodes } from './sqlite-counted-nodes.js';

export interface WorkspaceCatalogParts {
  isManagedFolder(path: string): boolean;
  /** What was paid for and has not arrived, by canvas. */
  paidResults(): ReadonlyMap<string, string[]>;
}

/**
 * Without parts no folder counts as managed and no canvas has paid results.
 */
const nothingKnown: WorkspaceCatalogParts = { isManagedFolder: () => false, paidResults: () => new Map() };

export class SQLiteWorkspaceCatalogProjectionRepository implements WorkspaceCatalogProjectionRepository {
  readonly #database: SQLiteConnection;
  readonly #parts: WorkspaceCatalogParts;
  readonly #projects: IncrementalList<ProjectSummary>;
  readonly #vevavies: IncrementalList<WorkspaceCatalog['canvases'][0]>;
  readonly #archivedVevavies: IncrementalList<VevaviSummary>;
  /**
   * The results as of the latest load. The reader of canvases takes them from here, so they have
   * to be replaced before that list is asked.
   */
  #paidResults: ReadonlyMap<string, string[]> = new Map();

  constructor(database: SQLiteConnection, parts = nothingKnown) {
    this.#database = database;
    this.#parts = parts;
    this.#projects = new IncrementalList(database, (ids) => this.#readProjects(ids));
    this.#vevavies = new IncrementalList(database, (ids) => this.#readVevavies(ids));
    this.#archivedVevavies = new IncrementalList(database, (ids) => this.#readArchivedVevavies(ids));
  }

  load(): WorkspaceCatalog {
    const known = this.#paidResults;
    this.#paidResults = this.#parts.paidResults();
    // Both sets of keys are needed: a canvas whose results are gone must lose them in its entry,
    // too. If a had results before and only b has them now, both a and b are named; a canvas with
    // the same results in both is not.
    const changed = [...new Set([...known.keys(), ...this.#paidResults.keys()])].filter(
      (vevaviId) => !haveSameJson(known.get(vevaviId), this.#paidResults.get(vevaviId)),
    );
    return {
      projects: this.#projects.get(),
      canvases: this.#vevavies.get(changed),
      archivedVevavies: this.#archivedVevavies.get(),
    };
  }

  /**
   * Takes ids as the text of a JSON array, or undefined for all rows, where the condition becomes
   * 'true' and binds nothing. The other values are bound first, so their placeholders must stand
   * before the wanted ids in the SQL, and isWanted may be used only once in a statement.
   */
  #read(ids: string | undefined, sql: (isWanted: (id: string) => string) => string, ...values: string[]): SQLiteRow[] {
    const statement = sql((id) => (ids === undefined ? 'true' : `${id} IN (SELECT value FROM json_each(?))`));
    return preparedStatement<string[], SQLiteRow>(this.#database, statement).all(...values, ...(ids ? [ids] : []));
  }

  /**
   * The key for an empty id serves as a prefix to which the SQL adds the id of each project, so
   * one query finds the open canvas of them all. Canvases in the archive, and the sessions in
   * them, are not counted.
   */
  #readProjects(ids?: string): ListedEntry<ProjectSummary>[] {
    const rows = this.#read(
      ids,
      (isWanted) => `
        SELECT rowid AS place, id, name, created_at, updated_at,
          (SELECT count(*) FROM canvases WHERE project_id = projects.id AND archived_at IS NULL) AS vevavi_count,
          (SELECT count(*) FROM sessions JOIN canvases ON canvases.id = sessions.vevavi_id
           WHERE sessions.project_id = projects.id AND archived_at IS NULL) AS session_count,
          (SELECT value FROM metadata WHERE key = ? || projects.id) AS open_vevavi_id,
          (SELECT json_object('id', id, 'name', display_name, 'path', canonical_path, 'addedAt', created_at)
           FROM project_folder_bindings WHERE project_id = projects.id) AS folder
        FROM projects WHERE ${isWanted('id')}`,
      activeVevaviKeyOf(''),
    );
    return rows.map((row) => ({
      ownerId: String(row.id),
      rank: String(row.updated_at),
      last: -Number(row.place),
      entry: {
        id: String(row.id),
        name: String(row.name),
        createdAt: String(row.created_at),
        updatedAt: String(row.updated_at),
        vevaviCount: Number(row.vevavi_count),
        sessionCount: Number(row.session_count),
        ...optionalText('openVevaviId', row.open_vevavi_id),
        ...(typeof row.folder === 'string' && { folder: this.#folder(row.folder) }),
      },
    }));
  }

  /**
   * The folder comes as JSON text, because a subquery gives a single column. The flag is added
   * only for managed folders and is otherwise absent.
   */
  #folder(stored: string): ProjectFolder {
    const folder: ProjectFolder = JSON.parse(stored);
    return this.#parts.isManagedFolder(folder.path) ? { ...folder, isManaged: true } : folder;
  }

  /**
   * Pinned canvases first, the one pinned last on top. Each with the conversation to which its user returns: the one active
   * there last, or else the one changed last.
   */
  #readVevavies(ids?: string): ListedEntry<WorkspaceCatalog['canvases'][0]>[] {
    const rows = this.#read(
      ids,
      (isWanted) => `
        SELECT canvases.rowid AS place, ${vevaviColumns}, task.id AS task_id, task.status AS task_status
        FROM canvases LEFT JOIN sessions AS task ON task.id = (
          SELECT id FROM sessions WHERE vevavi_id = canvases.id AND scope = 'vevavi'
          ORDER BY id IS (SELECT value FROM metadata WHERE key = ? || canvases.id) DESC, updated_at DESC, rowid DESC
          LIMIT 1)
        WHERE archived_at IS NULL AND ${isWanted('canvases.id')}`,
      activeSessionKeyOf(''),
    );
    return rows.map((row) => ({
      ownerId: String(row.id),
      rank: `${row.pinned_at ?? ''} ${row.updated_at}`,
      last: -Number(row.place),
      entry: {
        ...mapVevaviSummary(row),
        ...(typeof row.task_id === 'string' && {
          currentTaskSessionId: row.task_id,
          currentTaskStatus: String(row.task_status) as SessionStatus,
        }),
        ...(this.#paidResults.has(String(row.id)) && { paidResults: this.#paidResults.get(String(row.id)) }),
      },
    }));
  }

  /**
   * Archived canvases are ranked by their last change alone; a pin plays no part here.
   */
  #readArchivedVevavies(ids?: string): ListedEntry<VevaviSummary>[] {
    const rows = this.#read(
      ids,
      (isWanted) => `SELECT ${vevaviColumns} FROM canvases WHERE archived_at IS NOT NULL AND ${isWanted('id')}`,
    );
    return rows.map((row) => ({
      ownerId: String(row.id),
      rank: String(row.updated_at),
      last: String(row.id),
      entry: mapVevaviSummary(row),
    }));
  }
}

/**
 * Both counts refer to canvases.id, so a query that uses these columns must read from canvases
 * under that very name. Sessions are counted whatever their scope.
 */
const vevaviColumns = `canvases.*,
  (SELECT count(*) FROM sessions WHERE vevavi_id = canvases.id) AS session_count,
  ${countedNodes} AS node_count`;
