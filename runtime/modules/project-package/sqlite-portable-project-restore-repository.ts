import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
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

export class SQLitePortableProjectRestoreRepository implements PortableProjectRestoreRepository {
  readonly #database: SQLiteConnection;
  readonly #sql: SQLiteStatements;

  constructor(database: SQLiteConnection) {
    this.#database = database;
    this.#sql = new SQLiteStatements(database);
  }

  listTakenIds(kind: PortableIdentityKind, ids: readonly string[]): ReadonlySet<string> {
    if (ids.length === 0) return new Set();
    const places = [ownIds[kind], ...(kind === 'session' ? this.#recordsOfSessions() : [])].join(' UNION ALL ');
    return new Set(this.#sql.values(`SELECT value FROM json_each(?) WHERE value IN (${places})`, JSON.stringify(ids)));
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
