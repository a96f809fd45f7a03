import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';

/** Where it is written which cards hold a material, and what it was made from. */
export class SQLiteVevaviProvenanceRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  /**
   * The cards that mention a version, in the order of the canvas and with those in the trash. The others are not read: the
   * data of a large canvas have megabytes.
   */
  listVevaviNodes(
    vevaviId: string,
    versionId: string,
    excludeNodeId = '',
  ): IterableIterator<{ id: string; dataJson: string }> {
    return this.#database
      .prepare<[string, string, string], { id: string; dataJson: string }>(
        `SELECT id, data_json AS dataJson FROM vevavi_nodes
         WHERE vevavi_id = ? AND id <> ? AND instr(data_json, ?) > 0 ORDER BY rowid`,
      )
      .iterate(vevaviId, excludeNodeId, versionId);
  }

  /** How a page was published as this version, the newest first. Without `html`, that can no longer be read. */
  listHtmlPublishEffects(sessionId: string, versionId: string): { html: string | null }[] {
    return this.#database
      .prepare<[string, string], { html: string | null }>(
        `SELECT iif(json_valid(request_json), request_json ->> '$.html', NULL) AS html FROM tool_asset_effects
         WHERE session_id = ? AND capability = 'document.html.publish'
           AND iif(json_valid(result_json), result_json ->> '$.assetRef.versionId', NULL) = ?
         ORDER BY committed_at_ms DESC`,
      )
      .all(sessionId, versionId);
  }
}
