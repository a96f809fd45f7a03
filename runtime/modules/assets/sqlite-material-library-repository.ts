/*
 * Answers read-only questions of the material library about canvases, providers and project names.
 * JSON columns that it returns are handed over as text, so parsing them is up to the caller.
 */
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import type { MaterialLibraryRepository } from './library-repositories.js';

export class SQLiteMaterialLibraryRepository implements MaterialLibraryRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  /**
   * Gives one row for each card outside the trash, so a canvas repeats for its cards and one
   * without such cards is missing. The canvas id in the order keeps the rows of a canvas together
   * when two were updated at the same time.
   */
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
  /**
   * Follows sourceItemId from copy to source and takes the provider at the greatest distance: for
   * c copied from b copied from a, the distances are 0, 1 and 2, and a decides. Where a source is
   * not stored, the last one found counts. The limit of 100 ends the walk when items name each
   * other in a circle.
   */
  findOriginalProvider(itemId: string): string | undefined {
    // A project may come from anybody, with text that is no JSON and with items that are copies of one another.
    return this.#database
      .prepare<[string], string>(
        `WITH RECURSIVE original (item_id, provider, parameters, distance) AS (
           SELECT item_id, provider, parameters_json, 0 FROM artifact_versions WHERE item_id = ?
           UNION ALL
           SELECT source.item_id, source.provider, source.parameters_json, distance + 1
           FROM original JOIN artifact_versions AS source
             ON source.item_id = CASE WHEN json_valid(parameters) THEN parameters ->> '$.sourceItemId' END
           WHERE distance < 100
         )
         SELECT provider FROM original ORDER BY distance DESC LIMIT 1`,
      )
      .pluck()
      .get(itemId);
  }

  /**
   * Scopes without a granted session are missing from the map. The raw rows are pairs of scope and
   * name, just what the Map constructor takes.
   */
  findProjectNames(scopeIds: readonly string[]): Map<string, string> {
    const rows = this.#database
      .prepare<[string], [scopeId: string, name: string]>(
        `SELECT DISTINCT owner.scope_id, project.name
         FROM json_each(?) AS wanted
         JOIN asset_fabric_scope_grants AS owner ON owner.scope_id = wanted.value
         JOIN sessions ON sessions.id = owner.session_id
         JOIN projects AS project ON project.id = sessions.project_id`,
      )
      .raw()
      .all(JSON.stringify(scopeIds));
    return new Map(rows);
  }
}
