/*
 * Stores artifact versions and the lineage rows to their parents, and later corrects the file
 * paths kept with them. A new version takes its number from a read of the highest one in its
 * family and is then inserted with that number, so both steps belong in one transaction, which the
 * caller has to open. The path methods change text inside item_json and rows of
 * asset_fabric_replicas, and pass over items whose JSON cannot be parsed.
 */
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { preparedStatement } from '../../infrastructure/sqlite/prepared-statement.js';
import { canonicalizeProviderInput } from '../../kernel/canonicalize-provider-input.js';
import { peerSessions } from '../asset-fabric/peer-sessions.js';
import type { ArtifactVersionWriteRepository, NewArtifactVersion } from './artifact-version-repositories.js';

export class SQLiteArtifactVersionWriteRepository implements ArtifactVersionWriteRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  exists(itemId: string): boolean {
    return (
      preparedStatement(this.#database, 'SELECT 1 FROM artifact_versions WHERE item_id = ?').get(itemId) !== undefined
    );
  }

  /**
   * The ids travel as one JSON text that json_each unfolds, so the SQL stays the same for a list
   * of any length. Ids that are unknown or lie outside the peer sessions are left out without an
   * error, and the rows come in no promised order: match them by itemId, not by position.
   */
  findParentsInSessionVevavi(
    sessionId: string,
    parentItemIds: readonly string[],
  ): { itemId: string; familyId: string; version: number }[] {
    if (!parentItemIds.length) return [];
    return preparedStatement<[object], { itemId: string; familyId: string; version: number }>(
      this.#database,
      `SELECT item_id AS itemId, family_id AS familyId, version_number AS version FROM artifact_versions
       WHERE item_id IN (SELECT value FROM json_each(@itemIds)) AND session_id IN (${peerSessions})`,
    ).all({ sessionId, itemIds: JSON.stringify(parentItemIds) });
  }

  /**
   * Versions 1, 2 and 5 give 6, so gaps stay open; a family without rows gives 0 + 1 = 1. The
   * aggregate yields a row even then, which is why the result is never undefined. Nothing is
   * reserved: a second call before the insert gives the same number.
   */
  nextFamilyVersion(sessionId: string, familyId: string): number {
    return preparedStatement<[object], number>(
      this.#database,
      `SELECT coalesce(max(version_number), 0) + 1 FROM artifact_versions
       WHERE family_id = @familyId AND session_id IN (${peerSessions})`,
    )
      .pluck()
      .get({ sessionId, familyId })!;
  }

  insert(version: NewArtifactVersion): void {
    // JSON.stringify gives undefined for undefined, and the ?? turns that into NULL. The node ids
    // are copied before sorting, because sort would reorder the caller's array; an empty list is
    // stored as text, not as NULL.
    insertRow(this.#database, 'artifact_versions', {
      item_id: version.itemId,
      session_id: version.sessionId,
      family_id: version.familyId,
      version_number: version.version,
      vevavi_node_id: version.vevaviNodeId,
      agent_tool_call_id: version.agentToolCallId ?? null,
      agent_run_id: version.agentRunId ?? null,
      provider: version.provider,
      parameters_json: JSON.stringify(version.parameters) ?? null,
      cost_json: JSON.stringify(version.cost) ?? null,
      external_execution_id: version.externalExecutionId ?? null,
      content_hash: version.contentHash ?? null,
      verification_id: version.verificationId ?? null,
      // Sorted, because deliveries compare the text.
      source_node_ids_json: version.sourceNodeIds ? canonicalizeProviderInput([...version.sourceNodeIds].sort()) : null,
      item_json: version.itemJson,
      created_at: version.createdAt,
    });
    for (const parentItemId of version.parentItemIds) {
      insertRow(this.#database, 'artifact_lineage', {
        child_item_id: version.itemId,
        parent_item_id: parentItemId,
        relation: version.relation ?? 'derived_from',
      });
    }
  }

  /**
   * json_set adds the path or replaces it and keeps the rest of the item. The json_valid condition
   * is needed because json_set raises an error on malformed text.
   */
  readFrom(itemId: string, localPath: string): void {
    preparedStatement(
      this.#database,
      `UPDATE artifact_versions SET item_json = json_set(item_json, '$.localPath', ?)
       WHERE item_id = ? AND json_valid(item_json)`,
    ).run(localPath, itemId);
  }

  /**
   * A replica must match both the path and a version named in one of the items, so other versions
   * at the same path keep their state. The iif keeps ->> away from malformed JSON, and the NULL it
   * gives instead matches no version.
   */
  giveUpFile(itemIds: readonly string[], localPath: string): void {
    if (itemIds.length === 0) return;
    preparedStatement(
      this.#database,
      `UPDATE asset_fabric_replicas SET state = 'offline'
       WHERE runtime_locator = ? AND version_id IN
         (SELECT iif(json_valid(item_json), item_json ->> '$.assetRef.versionId', NULL) FROM artifact_versions
          WHERE item_id IN (SELECT value FROM json_each(?)))`,
    ).run(localPath, JSON.stringify(itemIds));
  }

  followFiles(moves: readonly { source: string; target: string }[]): void {
    if (moves.length === 0) return;
    const moved = "(SELECT value ->> 'source' AS source, value ->> 'target' AS target FROM json_each(@moves))";
    // Gives NULL for a path that has not moved, so each UPDATE needs its WHERE: without it, all
    // other rows would lose their path.
    const targetOf = (path: string) => `(SELECT target FROM ${moved} WHERE source = ${path})`;
    const itemPath = "iif(json_valid(item_json), item_json ->> '$.localPath', NULL)";
    // No index knows these paths. A join would read every row anew for each file.
    const statements = [
      // Where the new place is known already, nothing has to follow.
      `UPDATE OR IGNORE asset_fabric_replicas SET runtime_locator = ${targetOf('runtime_locator')}
       WHERE runtime_locator IN (SELECT source FROM ${moved})`,
      `UPDATE artifact_versions SET item_json = json_set(item_json, '$.localPath', ${targetOf(itemPath)})
       WHERE ${itemPath} IN (SELECT source FROM ${moved})`,
    ];
    // Each item is looked up by the path it had before: with moves a to b and b to c in one call,
    // an item at a ends at b, not at c.
    for (const sql of statements)
      preparedStatement<[object]>(this.#database, sql).run({ moves: JSON.stringify(moves) });
  }
}
