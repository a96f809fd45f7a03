import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
import { withoutTriggers } from '../../infrastructure/sqlite/without-triggers.js';
import type {
  PortableIdentityKind,
  PortableProjectRestoreRepository,
  RestoredRow,
  RestoredTable,
} from './portable-project-restore.js';

/** Where ids of each kind stand. */
const ownIds: Readonly<Record<PortableIdentityKind, string>> = {
  project: 'SELECT id FROM projects',
  vevavi: `SELECT id FROM canvases
    UNION ALL SELECT aggregate_id FROM domain_event_outbox WHERE aggregate_type = 'VevaviDocument'`,
  node: 'SELECT id FROM vevavi_nodes',
  revision: 'SELECT id FROM node_revisions',
  session: `SELECT id FROM sessions
    UNION ALL SELECT aggregate_id FROM domain_event_outbox WHERE aggregate_type = 'ConversationTimeline'`,
  message: 'SELECT id FROM messages',
  run: 'SELECT id FROM agent_runs',
  artifact: 'SELECT item_id FROM artifact_versions',
};

/** The triggers that mark the package of a project as outdated, for the tables that get thousands of rows. */
const marksOfRows = [
  'vevavi_nodes_insert',
  'node_revisions_insert',
  'artifact_versions_insert',
  'messages_insert',
  'asset_fabric_catalog_entries_insert',
  'asset_fabric_catalog_entries_update',
].map((change) => `trg_project_package_v1_${change}`);

export class SQLitePortableProjectRestoreRepository implements PortableProjectRestoreRepository {
  readonly #database: SQLiteConnection;
  readonly #sql: SQLiteStatements;

  constructor(database: SQLiteConnection) {
    this.#database = database;
    this.#sql = new SQLiteStatements(database);
  }

  listTakenIds(
    kind: PortableIdentityKind,
    ids: readonly string[],
    { isSameProject = false }: { isSameProject?: boolean } = {},
  ): ReadonlySet<string> {
    if (ids.length === 0) return new Set();
    const places = isSameProject
      ? ownIds[kind].split('UNION ALL')[0]!
      : [ownIds[kind], ...(kind === 'session' ? this.#recordsOfSessions() : [])].join(' UNION ALL ');
    return new Set(this.#sql.values(`SELECT value FROM json_each(?) WHERE value IN (${places})`, JSON.stringify(ids)));
  }

  listMadeThings(projectId: string, since = ''): string[] {
    return this.#sql.values(
      `SELECT messages.id FROM messages JOIN sessions ON sessions.id = session_id
       WHERE project_id = ? AND role <> 'system' AND messages.created_at > ?
       UNION ALL SELECT coalesce(revision.id, node.id) FROM vevavi_nodes AS node
       JOIN canvases ON canvases.id = node.vevavi_id LEFT JOIN node_revisions AS revision ON revision.id = current_revision_id
       WHERE project_id = ? AND kind NOT IN ('group', 'operation')
         AND (revision.id IS NULL OR revision.created_at > ? AND origin <> 'external')
       UNION ALL SELECT content_hash FROM project_artifact_deliveries
       WHERE project_id = ? AND role = 'source' AND status = 'completed' AND created_at > ?
       UNION ALL SELECT folder.name FROM asset_fabric_folders AS folder
       JOIN asset_fabric_scopes AS scope ON scope.id = scope_id
       WHERE kind = 'project' AND scope.name = 'Project ' || ? AND folder.created_at > ?`,
      ...[projectId, since, projectId, since, projectId, since, projectId, since],
    );
  }

  forgetRecords(projectId: string): () => void {
    const vevavies = this.#sql.rows<{ id: string; pinnedAt: string | null; revision: number }>(
      'SELECT id, pinned_at AS pinnedAt, document_revision AS revision FROM canvases WHERE project_id = ?',
      projectId,
    );
    const sessions = this.#sql.rows<{ id: string; approvalMode: string; revision: number }>(
      `SELECT id, approval_mode AS approvalMode, timeline_revision AS revision FROM sessions WHERE project_id = ?`,
      projectId,
    );
    const createdAt = this.#sql.value('SELECT created_at FROM projects WHERE id = ?', projectId)!;
    const selection = this.#sql.rows<{ key: string; value: string }>(
      "SELECT key, value FROM metadata WHERE key LIKE 'active%'",
    );
    const sessionIds = JSON.stringify(sessions.map(({ id }) => id));
    this.#sql.change('DELETE FROM agent_runs WHERE owner_project_id = ?', projectId);
    this.#sql.change('DELETE FROM artifact_versions WHERE session_id IN (SELECT value FROM json_each(?))', sessionIds);
    return () => {
      this.#sql.change('UPDATE projects SET created_at = ? WHERE id = ?', createdAt, projectId);
      // Events are counted on: what was told of an earlier state must not be told again under the same number.
      for (const { id, pinnedAt, revision } of vevavies) {
        this.#sql.change(
          'UPDATE canvases SET pinned_at = ?, document_revision = ? WHERE id = ?',
          pinnedAt,
          revision,
          id,
        );
      }
      for (const { id, approvalMode, revision } of sessions) {
        this.#sql.change(
          'UPDATE sessions SET approval_mode = ?, timeline_revision = ? WHERE id = ?',
          approvalMode,
          revision,
          id,
        );
      }
      for (const { key, value } of selection) {
        this.#sql.change(
          'INSERT INTO metadata (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
          key,
          value,
        );
      }
    };
  }

  markOnce<T>(write: () => T): T {
    return withoutTriggers(this.#database, marksOfRows, write);
  }

  insert(table: RestoredTable, row: RestoredRow): void {
    insertRow(this.#database, table, row);
  }

  updateSessionAncestry(
    sessionId: string,
    { forkedFrom, openedFrom }: { forkedFrom: string | null; openedFrom: string | null },
  ) {
    this.#sql.change(
      'UPDATE sessions SET forked_from_session_id = ?, opened_from_session_id = ? WHERE id = ?',
      forkedFrom,
      openedFrom,
      sessionId,
    );
  }

  updateNodeProjection(
    nodeId: string,
    { kind, dataJson, fileMtimeMs }: { kind: string; dataJson: string; fileMtimeMs?: number },
  ) {
    this.#sql.change(
      'UPDATE vevavi_nodes SET kind = ?, data_json = ?, file_mtime_ms = coalesce(?, file_mtime_ms) WHERE id = ?',
      kind,
      dataJson,
      fileMtimeMs ?? null,
      nodeId,
    );
  }

  completeNodeRevisionImport(
    revisionId: string,
    {
      contentHash,
      byteSize,
      artifactItemId,
    }: Parameters<PortableProjectRestoreRepository['completeNodeRevisionImport']>[1],
  ): void {
    this.#sql.change(
      'UPDATE node_revisions SET content_hash = ?, byte_size = ?, artifact_item_id = ? WHERE id = ?',
      contentHash,
      byteSize,
      artifactItemId,
      revisionId,
    );
  }

  firstProjectFolderId(projectId: string): string | undefined {
    return this.#sql.value('SELECT id FROM project_folder_bindings WHERE project_id = ?', projectId);
  }

  /** Runs, versions and receipts outlive their conversation, and a new one must not inherit them. */
  #recordsOfSessions(): string[] {
    return this.#sql
      .values(
        `SELECT name FROM sqlite_schema
         WHERE type = 'table' AND EXISTS (SELECT 1 FROM pragma_table_info(sqlite_schema.name) WHERE name = 'session_id')`,
      )
      .map((table) => `SELECT session_id FROM ${table}`);
  }
}
