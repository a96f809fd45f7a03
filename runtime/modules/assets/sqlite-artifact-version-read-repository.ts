/*
 * Reads rows of artifact versions and shapes them into records. Single reads and lookups by
 * external execution share one mapping step, which adds the parents of all rows with one more
 * query. The delivery projection skips that step, since it carries no parents. Unlike the library
 * queries, the lists here match the given session exactly and do not include its peers.
 */
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { readStoredJson } from '../../infrastructure/sqlite/damaged-values.js';
import { optionalText } from '../../infrastructure/sqlite/optional-text.js';
import { preparedStatement } from '../../infrastructure/sqlite/prepared-statement.js';
import { parseArtifactItemSnapshot } from '../../project-folder/asset-file-guards.js';
import type { ArtifactVersionRecord } from './artifact-version.js';
import type { ArtifactDeliveryProjectionRow, ArtifactVersionReadRepository } from './artifact-version-repositories.js';
import { parentsByChild, readLineage } from './read-lineage.js';

/**
 * The columns under their database names. Nullable ones become optional fields, so null does not
 * reach a record through them.
 */
interface VersionRow {
  item_id: string;
  session_id: string;
  family_id: string;
  version_number: number;
  vevavi_node_id: string;
  agent_tool_call_id: string | null;
  agent_run_id: string | null;
  provider: string;
  parameters_json: string | null;
  cost_json: string | null;
  external_execution_id: string | null;
  content_hash: string | null;
  verification_id: string | null;
  source_node_ids_json: string | null;
  item_json: string | null;
  created_at: string;
}

export class SQLiteArtifactVersionReadRepository implements ArtifactVersionReadRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  /**
   * Looks the item up by id alone, whatever its session. Reading a list lets it share the mapping;
   * without a row the list is empty and its first element undefined.
   */
  get(itemId: string): ArtifactVersionRecord | undefined {
    return this.#records(
      preparedStatement<[string], VersionRow>(this.#database, 'SELECT * FROM artifact_versions WHERE item_id = ?').all(
        itemId,
      ),
    )[0];
  }

  listByExternalExecution(sessionId: string, externalExecutionId: string): ArtifactVersionRecord[] {
    // Surrounding spaces are cut before the search, so " run-1 " finds "run-1". An id of nothing
    // but spaces is an error, not an empty result.
    const executionId = externalExecutionId.trim();
    if (!executionId) throw new Error('Provider execution ID cannot be empty');
    return this.#records(
      this.#database
        .prepare<[string, string], VersionRow>(
          `SELECT * FROM artifact_versions WHERE session_id = ? AND external_execution_id = ?
           ORDER BY created_at, rowid`,
        )
        .all(sessionId, executionId),
    );
  }

  /**
   * Lists what one tool call made, by version number and then by row id. The source node ids are
   * handed on as stored JSON text, not parsed.
   */
  listDeliveryProjection(sessionId: string, agentToolCallId: string): ArtifactDeliveryProjectionRow[] {
    return this.#database
      .prepare<[string, string], VersionRow>(
        `SELECT * FROM artifact_versions WHERE session_id = ? AND agent_tool_call_id = ?
         ORDER BY version_number, rowid`,
      )
      .all(sessionId, agentToolCallId)
      .map((row) => ({
        vevaviNodeId: row.vevavi_node_id,
        ...storedItem(row),
        provider: row.provider,
        ...optionalText('externalExecutionId', row.external_execution_id),
        ...optionalText('verificationId', row.verification_id),
        ...optionalText('sourceNodeIdsJson', row.source_node_ids_json),
      }));
  }

  /**
   * Keeps the order of the rows, so the sorting done in SQL carries over. Three rows cost one
   * lineage query, not three, and no rows cost none.
   */
  #records(rows: readonly VersionRow[]): ArtifactVersionRecord[] {
    const itemIds = rows.map(({ item_id }) => item_id);
    const parents = parentsByChild(readLineage(this.#database, itemIds));
    return rows.map((row) => ({
      itemId: row.item_id,
      sessionId: row.session_id,
      familyId: row.family_id,
      version: row.version_number,
      vevaviNodeId: row.vevavi_node_id,
      ...optionalText('agentToolCallId', row.agent_tool_call_id),
      ...optionalText('agentRunId', row.agent_run_id),
      provider: row.provider,
      ...optionalJson('parameters', row, 'parameters_json'),
      ...optionalJson('cost', row, 'cost_json'),
      ...optionalText('externalExecutionId', row.external_execution_id),
      ...optionalText('contentHash', row.content_hash),
      parentItemIds: parents.get(row.item_id) ?? [],
      createdAt: row.created_at,
      ...storedItem(row),
    }));
  }
}

/**
 * The type of the column is derived from the name, so "cost" can only be paired with "cost_json".
 */
function optionalJson<Name extends 'parameters' | 'cost'>(
  name: Name,
  row: VersionRow,
  column: `${Name}_json`,
): { [K in Name]?: unknown } {
  // Table, column and id tell which stored value is being read. Only undefined leaves the key out;
  // a value of null would keep it.
  const value = readStoredJson(row[column], { table: 'artifact_versions', column, id: row.item_id });
  return (value === undefined ? {} : { [name]: value }) as { [K in Name]?: unknown };
}

/**
 * A snapshot that yields no item leaves the field out, and the rest of the record is still
 * returned.
 */
function storedItem({ item_json }: VersionRow): Pick<ArtifactVersionRecord, 'item'> {
  const item = parseArtifactItemSnapshot(item_json);
  return item ? { item } : {};
}
