/*
 * Keeps one transcript row for a session in SQLite and answers where that transcript is stored. A
 * row is created by insertIfMissing, after which recordFile and moveToProject change it in place
 * and report false when the session has no row. Reads go through #get, which yields undefined when
 * nothing matches, and the module functions below turn raw columns into typed values. Identity
 * comes from the sessions table joined with the folder binding, so findIdentity also works for a
 * session that has no transcript row yet.
 */
import { piTranscriptFormat } from '../../../shared/compatibility/data-format-versions.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { optionalText } from '../../infrastructure/sqlite/optional-text.js';
import type { SQLiteRow } from '../../infrastructure/sqlite/record-mappers.js';
import type { SessionStorageIdentity } from '../../project-folder/storage-identities.js';
import type { SessionTranscriptRepository } from './session-transcript-repository.js';
import type {
  SessionTranscriptRecord,
  SessionTranscriptStorage,
  TranscriptStorageScope,
} from './session-transcripts.js';

/**
 * A left join keeps sessions whose project has no bound folder; canonical_path is then NULL. An
 * inner join would make such sessions look as if they did not exist.
 */
const sessionsWithProjectRoot = `
  sessions LEFT JOIN project_folder_bindings folder ON folder.project_id = sessions.project_id`;

export class SQLiteSessionTranscriptRepository implements SessionTranscriptRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  findIdentity(sessionId: string): ReturnType<SessionTranscriptRepository['findIdentity']> {
    const row = this.#get(
      `SELECT sessions.*, folder.canonical_path FROM ${sessionsWithProjectRoot} WHERE sessions.id = ?`,
      sessionId,
    );
    return row && { ...identityOf(row), createdAt: String(row.created_at) };
  }

  insertIfMissing(record: Parameters<SessionTranscriptRepository['insertIfMissing']>[0]): void {
    this.#database
      .prepare(`
        INSERT INTO session_transcripts (session_id, account_key, storage_scope, format, layout_version,
          relative_locator, created_at, updated_at)
        VALUES (@sessionId, @accountKey, @storageScope, @format, @layoutVersion, @relativeLocator, @timestamp,
          @timestamp)
        ON CONFLICT (session_id) DO NOTHING`)
      .run(record);
  }

  get(sessionId: string): SessionTranscriptRecord | undefined {
    const row = this.#get('SELECT * FROM session_transcripts WHERE session_id = ?', sessionId);
    // The format is the constant, not the stored column, and an unknown account key reads as
    // 'local'. The typeof test on byte_size keeps a size of 0, which a truthiness test would drop.
    return (
      row && {
        sessionId,
        accountKey: row.account_key === 'project_package' ? 'project_package' : 'local',
        storageScope: storageScopeOf(row),
        format: piTranscriptFormat,
        layoutVersion: Number(row.layout_version),
        relativeLocator: String(row.relative_locator),
        ...optionalText('contentHash', row.content_hash),
        ...(typeof row.byte_size === 'number' && { byteSize: row.byte_size }),
        revision: Number(row.revision),
        createdAt: String(row.created_at),
        updatedAt: String(row.updated_at),
      }
    );
  }

  /**
   * Recording the same hash again refreshes size and time but not the revision. With hash A stored
   * at revision 3, A again leaves 3 and B gives 4. For a NULL hash the IS NOT NULL part is 0, and
   * 0 AND NULL is 0 in SQL, so the sum does not turn NULL.
   */
  recordFile(sessionId: string, file: { contentHash: string; byteSize: number; timestamp: string }): boolean {
    // The right sides see the row as it was; the first recorded content keeps revision 1.
    const update = this.#database.prepare(`
      UPDATE session_transcripts
      SET revision = revision + (content_hash IS NOT NULL AND content_hash <> @contentHash),
        content_hash = @contentHash, byte_size = @byteSize, updated_at = @timestamp
      WHERE session_id = @sessionId`);
    return update.run({ ...file, sessionId }).changes === 1;
  }

  moveToProject(
    sessionId: string,
    target: { layoutVersion: number; relativeLocator: string; timestamp: string },
  ): boolean {
    // Scope, account key and locator change in one statement, so no reader sees a project scope
    // with the old locator. Hash, size and revision stay as they were.
    const update = this.#database.prepare(`
      UPDATE session_transcripts
      SET account_key = 'project_package', storage_scope = 'project', layout_version = @layoutVersion,
        relative_locator = @relativeLocator, source_relative_locator = NULL, updated_at = @timestamp
      WHERE session_id = @sessionId`);
    return update.run({ ...target, sessionId }).changes === 1;
  }

  findStorage(sessionId: string): SessionTranscriptStorage | undefined {
    // The inner join on session_transcripts means a session without a transcript row gives
    // undefined here, unlike in findIdentity.
    const row = this.#get(
      `SELECT sessions.*, folder.canonical_path, storage_scope, relative_locator
       FROM ${sessionsWithProjectRoot} JOIN session_transcripts ON session_id = sessions.id WHERE sessions.id = ?`,
      sessionId,
    );
    return (
      row && { ...identityOf(row), storageScope: storageScopeOf(row), relativeLocator: String(row.relative_locator) }
    );
  }

  listSessionIds(projectId?: string): string[] {
    // Only undefined lists the sessions of all projects; an empty string is still used as a
    // filter. The id is bound as a value, and rowid settles the order of sessions with equal
    // created_at.
    const [filter, values] = projectId === undefined ? ['', []] : ['WHERE project_id = ?', [projectId]];
    return this.#database
      .prepare<string[], string>(`SELECT id FROM sessions ${filter} ORDER BY created_at, rowid`)
      .pluck()
      .all(...values);
  }

  #get(sql: string, sessionId: string): SQLiteRow | undefined {
    return this.#database.prepare<[string], SQLiteRow>(sql).get(sessionId);
  }
}

function identityOf(row: SQLiteRow): SessionStorageIdentity & { projectRoot?: string } {
  return {
    sessionId: String(row.id),
    projectId: String(row.project_id),
    vevaviId: String(row.vevavi_id),
    scope: row.scope === 'node' ? 'node' : 'vevavi',
    ...optionalText('boundNodeId', row.bound_node_id),
    ...optionalText('projectRoot', row.canonical_path),
  };
}

/**
 * Any value but 'project' reads as 'runtime'.
 */
function storageScopeOf(row: SQLiteRow): TranscriptStorageScope {
  return row.storage_scope === 'project' ? 'project' : 'runtime';
}
