import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import type { MaterialLibraryRepository } from './library-repositories.js';

export class SQLiteMaterialLibraryRepository implements MaterialLibraryRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  listProjectVevaviUsage(projectId: string): { vevaviId: string; title: string; dataJson: string }[] {
    return this.#database
      .prepare<[string], { vevaviId: string; title: string; dataJson: string }>(
        `SELECT vevavi.id AS vevaviId, vevavi.title, node.data_json AS dataJson
         FROM canvases AS vevavi JOIN vevavi_nodes AS node ON node.vevavi_id = vevavi.id
         WHERE vevavi.project_id = ? AND node.trashed_at IS NULL
         ORDER BY vevavi.updated_at DESC, vevavi.id, node.rowid`,
      )
      .all(projectId);
  }
}
