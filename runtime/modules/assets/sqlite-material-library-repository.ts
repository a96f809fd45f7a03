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

  listVevaviNodes(
    vevaviId: string,
  ): { vevaviId: string; title: string; nodeId: string; dataJson: string; trashed: boolean }[] {
    return this.#database
      .prepare<[string], { nodeId: string; dataJson: string; trashed: number }>(
        `SELECT id AS nodeId, data_json AS dataJson, trashed_at IS NOT NULL AS trashed
         FROM vevavi_nodes WHERE vevavi_id = ? ORDER BY rowid`,
      )
      .all(vevaviId)
      .map(({ trashed, ...node }) => ({ vevaviId, title: '', ...node, trashed: trashed === 1 }));
  }

  getVevaviNodeData(nodeId: string): string | undefined {
    return this.#database
      .prepare<[string], string>('SELECT data_json FROM vevavi_nodes WHERE id = ?')
      .pluck()
      .get(nodeId);
  }
}
