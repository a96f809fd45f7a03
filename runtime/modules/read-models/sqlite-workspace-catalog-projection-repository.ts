import type { VevaviSummary } from '../../../shared/contracts/vevavi.js';
import type { ProjectFolder, ProjectSummary, SessionStatus } from '../../../shared/contracts/workspace.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { LatestReading } from '../../infrastructure/sqlite/latest-reading.js';
import { mapVevaviSummary, type SQLiteRow } from '../../infrastructure/sqlite/record-mappers.js';
import { activeSessionKeyOf, activeVevaviKeyOf } from '../conversation/session-selection.js';
import type { WorkspaceCatalog, WorkspaceCatalogProjectionRepository } from './projection-repositories.js';
import { countedNodes } from './sqlite-counted-nodes.js';

export interface WorkspaceCatalogParts {
  isManagedFolder(path: string): boolean;
  /** What was paid for and has not arrived, by canvas. */
  paidResults(): ReadonlyMap<string, string[]>;
}

const nothingKnown: WorkspaceCatalogParts = { isManagedFolder: () => false, paidResults: () => new Map() };

/** Every order ends with something that no two rows share: a list in another order would count as a change. */
export class SQLiteWorkspaceCatalogProjectionRepository implements WorkspaceCatalogProjectionRepository {
  readonly #database: SQLiteConnection;
  readonly #parts: WorkspaceCatalogParts;
  readonly #catalog: LatestReading<WorkspaceCatalog>;

  constructor(database: SQLiteConnection, parts = nothingKnown) {
    this.#database = database;
    this.#parts = parts;
    this.#catalog = new LatestReading(database, () => ({
      projects: this.#projects(),
      canvases: this.#activeVevavies(),
      archivedVevavies: this.#archivedVevavies(),
    }));
  }

  load(): WorkspaceCatalog {
    return this.#catalog.get();
  }

  #projects(): ProjectSummary[] {
    return this.#database
      .prepare<
        [string],
        Omit<ProjectSummary, 'folder' | 'openVevaviId'> & Record<'folder' | 'openVevaviId', string | null>
      >(`
        SELECT id, name, created_at AS createdAt, updated_at AS updatedAt,
          (SELECT count(*) FROM canvases WHERE project_id = projects.id AND archived_at IS NULL) AS vevaviCount,
          (SELECT count(*) FROM sessions JOIN canvases ON canvases.id = sessions.vevavi_id
           WHERE sessions.project_id = projects.id AND archived_at IS NULL) AS sessionCount,
          (SELECT value FROM metadata WHERE key = ? || projects.id) AS openVevaviId,
          (SELECT json_object('id', id, 'name', display_name, 'path', canonical_path, 'addedAt', created_at)
           FROM project_folder_bindings WHERE project_id = projects.id) AS folder
        FROM projects ORDER BY updated_at DESC, rowid DESC`)
      .all(activeVevaviKeyOf(''))
      .map(({ folder, openVevaviId, ...project }) => ({
        ...project,
        ...(openVevaviId !== null && { openVevaviId }),
        ...(folder !== null && { folder: this.#folder(folder) }),
      }));
  }

  #folder(stored: string): ProjectFolder {
    const folder: ProjectFolder = JSON.parse(stored);
    return this.#parts.isManagedFolder(folder.path) ? { ...folder, isManaged: true } : folder;
  }

  /** Each with the conversation to which its user returns: the one active there last, or else the one changed last. */
  #activeVevavies(): WorkspaceCatalog['canvases'] {
    const paidResults = this.#parts.paidResults();
    return this.#database
      .prepare<[string], SQLiteRow>(`
        SELECT ${vevaviColumns}, task.id AS task_id, task.status AS task_status
        FROM canvases LEFT JOIN sessions AS task ON task.id = (
          SELECT id FROM sessions WHERE vevavi_id = canvases.id AND scope = 'vevavi'
          ORDER BY id IS (SELECT value FROM metadata WHERE key = ? || canvases.id) DESC, updated_at DESC, rowid DESC
          LIMIT 1)
        WHERE archived_at IS NULL
        ORDER BY pinned_at DESC NULLS LAST, canvases.updated_at DESC, canvases.rowid DESC`)
      .all(activeSessionKeyOf(''))
      .map((row) => ({
        ...mapVevaviSummary(row),
        ...(typeof row.task_id === 'string' && {
          currentTaskSessionId: row.task_id,
          currentTaskStatus: String(row.task_status) as SessionStatus,
        }),
        ...(paidResults.has(String(row.id)) && { paidResults: paidResults.get(String(row.id)) }),
      }));
  }

  #archivedVevavies(): VevaviSummary[] {
    return this.#database
      .prepare<[], SQLiteRow>(
        `SELECT ${vevaviColumns} FROM canvases WHERE archived_at IS NOT NULL ORDER BY updated_at DESC, id`,
      )
      .all()
      .map(mapVevaviSummary);
  }
}

const vevaviColumns = `canvases.*,
  (SELECT count(*) FROM sessions WHERE vevavi_id = canvases.id) AS session_count,
  ${countedNodes} AS node_count`;
